import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { isRecord } from '@zorva-agent/core/utils';
import { createLogger, escapeRegex, isFolder } from '@zorva-agent/shared/utils';
import type { SessionSearchResult } from '../../shared/records.ts';
import { findSearchProgram, searchArguments } from './search-program.ts';

export interface SearchOptions {
  /** In milliseconds. When the time is up, the search returns what it has found so far. */
  timeout?: number;
  maxMatchesPerSession?: number;
  /**
   * How many sessions get snippets, which show the text around a match. Further sessions are only listed, with their
   * number of matches.
   */
  maxSessions?: number;
  ignoreCase?: boolean;
  /** A text that marks this search in the log. */
  searchId?: string;
}

const log = createLogger('search');
const SNIPPET_LENGTH = 150;
const LINE_FEED = 10;
const INTERMEDIATE = Buffer.from('"isIntermediate":true');

let running: ChildProcess | undefined;

/**
 * Finds the sessions whose messages contain the text. The session with the most matches comes first. A new search stops
 * the previous one, because people search while they type. The previous search then returns what it has found so far.
 * Fails if the search program cannot run.
 */
export async function searchSessions(
  query: string,
  sessionsDir: string,
  options: SearchOptions = {},
): Promise<SessionSearchResult[]> {
  if (!query.trim() || !isFolder(sessionsDir)) return [];
  const { timeout = 5000, maxMatchesPerSession = 3, maxSessions = 50, ignoreCase = true, searchId } = options;
  const start = performance.now();
  const results = new Map<string, SessionSearchResult>();

  // Reads one match. Converts the line to text only if its session still needs a snippet, because a line can be very
  // long.
  const takeHit = (line: Buffer) => {
    const pathEnd = line.indexOf(0);
    const textStart = line.indexOf(':', pathEnd) + 1;
    const sessionId = line.toString('utf8', 0, pathEnd).split(/[/\\]/).at(-2);
    const lineNumber = Number(line.toString('latin1', pathEnd + 1, textStart - 1));
    if (!sessionId || sessionId === '.' || lineNumber === 1 || line.includes(INTERMEDIATE)) return;
    const result = results.get(sessionId) ?? { sessionId, matchCount: 0, matches: [] };
    results.set(sessionId, result);
    result.matchCount++;
    if (results.size > maxSessions || result.matches.length >= maxMatchesPerSession) return;
    const snippet = extractSnippet(line.toString('utf8', textStart), query);
    result.matches.push({ sessionId, lineNumber, snippet, matchText: query });
  };

  try {
    await runProgram(searchArguments(query, ignoreCase), sessionsDir, timeout, takeHit);
  } catch (error) {
    log.error('ripgrep error:', error);
    throw error;
  }
  const durationMs = Math.round(performance.now() - start);
  log.info('ripgrep:complete', { searchId, durationMs, totalSessions: results.size });
  return [...results.values()].toSorted((a, b) => b.matchCount - a.matchCount);
}

async function runProgram(args: string[], cwd: string, timeout: number, onLine: (line: Buffer) => void): Promise<void> {
  running?.kill();
  const child = spawn(findSearchProgram(), args, { cwd, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  running = child;
  const timer = setTimeout(() => {
    log.warn(`Search timed out after ${timeout} ms`);
    child.kill();
  }, timeout);
  child.stdout.on('data', inLines(onLine));
  child.stderr.on('data', (text) => log.warn('ripgrep stderr:', String(text)));
  try {
    await once(child, 'close');
  } finally {
    clearTimeout(timer);
    if (running === child) running = undefined;
  }
}

/**
 * Returns a function that receives the pieces of a stream and calls `onLine` for each complete line. A line can be
 * megabytes long, so its pieces are joined only once, when the line is complete.
 */
function inLines(onLine: (line: Buffer) => void): (piece: Buffer) => void {
  let begun: Buffer[] = [];
  return (piece) => {
    let start = 0;
    for (let end; (end = piece.indexOf(LINE_FEED, start)) >= 0; start = end + 1) {
      const last = piece.subarray(start, end);
      onLine(begun.length > 0 ? Buffer.concat([...begun, last]) : last);
      begun = [];
    }
    if (start < piece.length) begun.push(piece.subarray(start));
  };
}

/**
 * Returns the text around the match, without line breaks. If only the name of an attachment matches, returns the
 * beginning of the message.
 */
function extractSnippet(line: string, query: string): string {
  const content = readContent(line);
  const start = Math.max(0, content.search(new RegExp(escapeRegex(query), 'i')) - SNIPPET_LENGTH / 2);
  const end = start + SNIPPET_LENGTH;
  const text = content
    .slice(start, end)
    .replace(/\r?\n/g, ' ')
    .replace(/\p{Surrogate}/gu, ''); // removes half an emoji that the cutting has left at either end
  return `${start > 0 ? '...' : ''}${text}${end < content.length ? '...' : ''}`;
}

function readContent(line: string): string {
  try {
    const message: unknown = JSON.parse(line);
    return isRecord(message) && typeof message.content === 'string' ? message.content : '';
  } catch {
    return ''; // the line is damaged
  }
}
