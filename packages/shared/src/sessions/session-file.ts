import { closeSync, existsSync, openSync, readFileSync, readSync } from 'node:fs';
import { dirname } from 'node:path';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import { createLogger, expandPath, normalizePath, perf, safeJsonParse } from '../utils/index.ts';
import { getSessionFilePath } from './folders.ts';
import {
  createSessionHeader,
  findWorkingDirectory,
  pickSessionFields,
  toStoredHeader,
  type StoredHeader,
} from './header.ts';

const log = createLogger('sessions');

// A session file has one JSON record per line: first the header, then the messages.

/** Replaces the path of the session's folder in the file, because the folder may be moved. */
export const SESSION_PATH_TOKEN = '{{SESSION_PATH}}';

const LINE_FEED = 10;

/** Files in which a line could not be read. */
const damagedFiles = new Set<string>();

/** One buffer for all headers, because the session list reads thousands of them. */
const fileStart = Buffer.alloc(8192);

/** Null if the file is missing or cannot be read. */
export function loadSession(workspaceRoot: string, sessionId: string): StoredSession | null {
  const file = getSessionFilePath(workspaceRoot, sessionId);
  const read = () => (existsSync(file) ? readSessionJsonl(file) : null);
  const session = perf.measureSync('session.loadSession', read, { sessionId });
  if (!session) return null;
  // The file of a moved or copied session still has the old id and folder. With these it would be saved in the old
  // place.
  const workingDirectory = findWorkingDirectory(session, workspaceRoot);
  return { ...session, id: sessionId, workspaceRootPath: workspaceRoot, workingDirectory };
}

/** Reads only the first bytes of the file. Returns null for the few headers that are longer. */
export function readSessionHeader(file: string): StoredHeader | null {
  return readHeader(file, fileStart.length);
}

/** Reads the whole first line. Use it when `readSessionHeader` has returned null. */
export function readLongSessionHeader(file: string): StoredHeader | null {
  return readHeader(file, Infinity);
}

export function readSessionJsonl(file: string): StoredSession | null {
  try {
    const folder = dirname(file);
    const [headerLine, ...messageLines] = splitLines(readFileSync(file));
    if (headerLine === undefined) return null;
    const header = parseHeader(headerLine, folder);
    const workingDirectory = expandPath(header.workingDirectory) || undefined;
    return {
      ...pickSessionFields(header),
      workspaceRootPath: expandPath(header.workspaceRootPath),
      workingDirectory,
      messages: messageLines.flatMap((line) => {
        const message = parseMessage(line, folder);
        if (!message) damagedFiles.add(file);
        return message ?? [];
      }),
      tokenUsage: header.tokenUsage,
    };
  } catch (error) {
    log.debug('Failed to read session:', file, error);
    return null;
  }
}

/**
 * Call this before you replace the file. Throws once if some of its lines could not be read, because these would be
 * lost.
 */
export function assertReadWhole(file: string): void {
  if (damagedFiles.delete(file)) throw new Error('Some of its lines could not be read');
}

/**
 * The content of a session file. Each line is encoded separately, because joining a long conversation to one string
 * first takes several times as long.
 */
export function formatSessionFile(session: StoredSession, sessionFolder: string): Buffer {
  const messages = session.messages.filter(({ isIntermediate }) => !isIntermediate);
  const lines = [createSessionHeader(session), ...messages].map((record) =>
    Buffer.from(`${makeSessionPathPortable(JSON.stringify(record), sessionFolder)}\n`),
  );
  return Buffer.concat(lines);
}

export function makeSessionPathPortable(line: string, sessionFolder: string): string {
  if (!sessionFolder) return line;
  const portable = line.replaceAll(inJson(normalizePath(sessionFolder)), SESSION_PATH_TOKEN);
  return sessionFolder.includes('\\') ? portable.replaceAll(inJson(sessionFolder), SESSION_PATH_TOKEN) : portable;
}

export function expandSessionPath(line: string, sessionFolder: string): string {
  return line.replaceAll(SESSION_PATH_TOKEN, () => inJson(normalizePath(sessionFolder)));
}

/** Leaves out empty lines. */
function splitLines(bytes: Buffer): string[] {
  const lines: string[] = [];
  for (let start = 0, end; start < bytes.length; start = end + 1) {
    end = bytes.indexOf(LINE_FEED, start);
    if (end < 0) end = bytes.length;
    if (end > start) lines.push(bytes.toString('utf8', start, end));
  }
  return lines;
}

function readHeader(file: string, maxBytes: number): StoredHeader | null {
  try {
    return parseHeader(readFirstLine(file, maxBytes), dirname(file));
  } catch (error) {
    log.debug('Failed to read session header:', file, error);
    return null;
  }
}

function readFirstLine(file: string, maxBytes: number): string {
  const descriptor = openSync(file, 'r');
  try {
    for (let buffer = fileStart; ; buffer = Buffer.allocUnsafe(buffer.length * 8)) {
      const length = readSync(descriptor, buffer, 0, buffer.length, 0);
      const end = buffer.indexOf(LINE_FEED);
      if (end > 0 && end < length) return buffer.toString('utf8', 0, end);
      if (length < buffer.length || length >= maxBytes) return buffer.toString('utf8', 0, length);
    }
  } finally {
    closeSync(descriptor);
  }
}

function parseHeader(line: string, folder: string): StoredHeader {
  return toStoredHeader(safeJsonParse(expandSessionPath(line, folder)));
}

function parseMessage(line: string, folder: string): StoredMessage | null {
  try {
    const message: unknown = JSON.parse(expandSessionPath(line, folder));
    if (isStoredMessage(message)) return message;
  } catch {
    // Logged below, together with lines that are JSON but not a message.
  }
  log.debug('Skipping corrupted message line (truncated?):', line.slice(0, 100));
  return null;
}

/** Checks only the fields that every message has. Only this application writes the others. */
function isStoredMessage(value: unknown): value is StoredMessage {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.type === 'string' &&
    typeof value.content === 'string'
  );
}

/** The text as it is written inside the quotes of a JSON string. */
function inJson(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}
