/*
 * Saves 2,000 generated sessions in a temporary folder, then times two queries over them: one that
 * few sessions match and one that all match. Each query runs through the application's search and
 * through the bare search program in the same folder with the same arguments, so the difference is
 * what the application adds to the program.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { StoredMessage } from '@zorva-agent/core';
import { saveSession } from '@zorva-agent/shared/sessions';
import { getWorkspaceSessionsPath } from '@zorva-agent/shared/workspaces';
import { findSearchProgram, searchArguments } from '../apps/desktop/src/main/search/search-program.ts';
import { searchSessions } from '../apps/desktop/src/main/search/session-search.ts';
import { temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

/** Measures a search in 2,000 sessions. For comparison, runs only the search program and ignores its output. */
export async function measureSearch(): Promise<Figure[]> {
  const workspaceRootPath = temporaryFolder();
  for (let number = 0; number < 2000; number++) {
    await saveSession({ id: `session-${number}`, workspaceRootPath, createdAt: 1, messages: conversation(number) });
  }
  const folder = getWorkspaceSessionsPath(workspaceRootPath);
  return [
    await measure('search, 20 of 2,000 sessions', 'invoice', folder, 20),
    await measure('search, all of 2,000 sessions', '文字', folder, 2000),
  ];
}

async function measure(name: string, query: string, cwd: string, sessionCount: number): Promise<Figure> {
  const timeOf = async (search: () => Promise<unknown>) => {
    const start = performance.now();
    await search();
    return performance.now() - start;
  };
  // Checks the number of sessions found on every run, so a search that misses or invents results
  // ends the benchmark instead of giving a time.
  const ours = async () => {
    const { length } = await searchSessions(query, cwd);
    if (length !== sessionCount) throw new Error(`"${query}" was found in ${length} sessions`);
  };
  const bare = () => {
    const program = spawn(findSearchProgram(), searchArguments(query), { cwd, stdio: ['ignore', 'pipe', 'ignore'] });
    // The output has to be drained even though it is ignored: a full pipe would block the program,
    // and `close` would never come.
    program.stdout.resume();
    return once(program, 'close');
  };
  const times = await takeTurns(21, { ours: () => timeOf(ours), bare: () => timeOf(bare) });
  return { name, unit: 'ms', ...percentile(50, times), aim: 1.2, basis: 'median of 21 searches' };
}

function conversation(sessionNumber: number): StoredMessage[] {
  const words = 'Some words and 文字 of a conversation. ';
  return Array.from({ length: 30 }, (_, number): StoredMessage => {
    const id = `message-${number}`;
    if (number % 3 === 0) return { id, type: 'user', content: words.repeat(3) };
    if (number % 3 === 1) return { id, type: 'tool', content: '', toolName: 'Read', toolResult: words.repeat(80) };
    // Sessions 0, 100, 200 and so on up to 1900 get the rare word in their ten assistant messages,
    // which makes the 20 sessions that the first query expects. The second query's word is in
    // `words`, so it is in every session.
    return { id, type: 'assistant', content: words.repeat(25) + (sessionNumber % 100 === 0 ? 'The invoice.' : '') };
  });
}
