/*
 * Measures two costs of stored sessions: listing 10,000 of them and saving a long one. Listing
 * runs in a new process for each value, using a script that is bundled once beforehand and prints
 * a single number. Saving runs in this process, against a plain write of the same bytes. Both
 * build their data with the same function, which differs only in the number of messages.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { getSessionFilePath, getSessionPath, saveSession } from '@zorva-agent/shared/sessions';
import { bundleForNode } from '../apps/desktop/scripts/bundle.mjs';
import { temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

export async function measureSessions(): Promise<Figure[]> {
  return [...(await measureListing()), await measureSaving()];
}

/** Lists many sessions, as every start does. Compares this with reading only the first 8 KiB of each session's file. */
async function measureListing(): Promise<Figure[]> {
  // Ten messages hold about 10 KB of text, so the comparison, which stops after 8 KiB, does not
  // read the whole file.
  const session = sessionOf(10);
  await saveSession(session);
  const folder = getSessionPath(session.workspaceRootPath, session.id);
  // Copies 1 to 9,999 and the original make 10,000 folders. Their content is identical, including
  // the id inside; only the folder names differ.
  for (let copy = 1; copy < 10_000; copy++) cpSync(folder, `${folder}-${copy}`, { recursive: true });

  const script = 'node_modules/.cache/scripts/list-sessions.mjs';
  await bundleForNode('bench/list-sessions.ts', script);
  // Waits synchronously, so this process does no other work while the new one is measured. A
  // script that fails throws here instead of giving a number.
  const run = async (way: string, figure: string) =>
    Number(execFileSync(process.execPath, [script, way, figure, session.workspaceRootPath], { encoding: 'utf8' }));
  const measure = (turns: number, figure: string) =>
    takeTurns(turns, { ours: () => run('ours', figure), bare: () => run('bare', figure) });
  const times = await measure(9, 'time');
  // Time and memory come from separate runs, because the script prints only one of them.
  const memory = await measure(3, 'memory');
  return [
    {
      name: 'listing 10,000 sessions',
      unit: 'ms',
      ...percentile(50, times),
      aim: 2,
      basis: 'median of 9 new processes',
    },
    {
      name: 'memory for it',
      unit: 'MB',
      ...percentile(50, memory),
      basis: 'in use afterwards, median of 3 new processes',
    },
  ];
}

/** Compares saving a session with writing the same bytes directly. Both wait until the disk has stored them. */
async function measureSaving(): Promise<Figure> {
  const session = sessionOf(1000);
  // This first save creates the file whose bytes the comparison writes. It also means that each
  // timed save replaces an existing session.
  await saveSession(session);
  const bytes = readFileSync(getSessionFilePath(session.workspaceRootPath, session.id));
  const file = join(temporaryFolder(), 'session.jsonl');
  const timeOf = async (write: () => Promise<void>) => {
    const start = performance.now();
    await write();
    return performance.now() - start;
  };
  const times = await takeTurns(50, {
    ours: () => timeOf(() => saveSession(session)),
    // Without `flush`, the write could return while the bytes are still in the system's cache, and
    // the comparison would look too fast.
    bare: () => timeOf(() => writeFile(file, bytes, { flush: true })),
  });
  return { name: 'saving 1,000 messages', unit: 'ms', ...percentile(50, times), basis: 'median of 50 times' };
}

/**
 * Each call asks for a temporary folder of its own, so the saved session does not end up among the
 * 10,000 listed ones although both have the same id. A message has 925 characters, which are 1,025
 * bytes in UTF-8, so 1,000 messages are about 1 MB of text.
 */
function sessionOf(messageCount: number): StoredSession {
  const messages = Array.from({ length: messageCount }, (_, number): StoredMessage => ({
    id: `message-${number}`,
    type: number % 2 === 0 ? 'user' : 'assistant',
    content: 'Some words and 文字 of a conversation. '.repeat(25),
    timestamp: number,
  }));
  return {
    id: '261221-brave-otter',
    workspaceRootPath: temporaryFolder(),
    createdAt: 1,
    name: 'A session like many others',
    sessionStatus: 'todo',
    labels: ['bug', 'priority::3'],
    permissionMode: 'ask',
    workingDirectory: '/projects/application',
    messages,
  };
}
