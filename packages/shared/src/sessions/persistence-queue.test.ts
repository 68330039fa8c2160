/*
 * Checks the queue and the functions around it with real files in a temporary folder. Some tests
 * create their own queue and look at its timers and running writes, while `saveSession` and
 * `updateStoredSession` go through the one exported queue. Sharing it works because `beforeEach`
 * makes a new workspace and the queue tells sessions apart by folder, not by id. Where timing
 * matters, a test fakes the timers, blocks the thread or starts child processes that end during a
 * write.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { buildSync } from 'esbuild';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { recordLog } from '../utils/test-log.ts';
import { getSessionFilePath, getSessionPath, removeSessionDir, TEMPORARY_SESSION_FILE } from './folders.ts';
import {
  saveSession,
  SessionPersistenceQueue,
  sessionPersistenceQueue,
  updateStoredSession,
} from './persistence-queue.ts';
import { loadSession } from './session-file.ts';

const root = mkdtempSync(join(tmpdir(), 'persistence-queue-'));
const id = '261221-brave-otter';
let workspace = '';

beforeEach(() => {
  workspace = mkdtempSync(join(root, 'workspace-'));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});
afterAll(() => rmSync(root, { recursive: true }));

function sessionOf(name: string, fields: Partial<StoredSession> = {}): StoredSession {
  return { id, workspaceRootPath: workspace, createdAt: 1, name, messages: [], ...fields };
}

const nameOnDisk = () => loadSession(workspace, id)?.name;

test('Versions that are enqueued quickly cause one write, of the last one, within half a second', async () => {
  // `performance.now` stays real, so the second version gets a slightly later due time than the
  // first and `enqueue` keeps the running timer. That timer ends at 400 ms, between the two checks
  // at 350 and 450. A restarted one would end at 750.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const queue = new SessionPersistenceQueue();
  queue.enqueue(sessionOf('first'));
  vi.advanceTimersByTime(350);
  queue.enqueue(sessionOf('second'));
  expect([queue.isWriting(id, workspace), queue.pendingCount()]).toEqual([false, 1]);
  vi.advanceTimersByTime(100);
  expect([queue.isWriting(id, workspace), queue.pendingCount()]).toEqual([true, 0]);
  await queue.flush(id, workspace);
  expect(nameOnDisk()).toBe('second');

  queue.enqueue(sessionOf('third'));
  queue.cancel(id, workspace);
  vi.advanceTimersByTime(1000);
  expect(queue.isWriting(id, workspace)).toBe(false);
});

test('A version that is enqueued during a write is written after it', async () => {
  const queue = new SessionPersistenceQueue();
  // The first `flush` starts writing copy 0 before it returns. The others wait for that write, and
  // meanwhile each `enqueue` replaces the waiting version, so the next write takes "last" and
  // copies 1 to 29 are skipped.
  const flushes = Array.from({ length: 30 }, (_, number) => {
    queue.enqueue(sessionOf(`copy ${number}`));
    return queue.flush(id, workspace);
  });
  expect(queue.isWriting(id, workspace)).toBe(true);
  queue.enqueue(sessionOf('last'));
  await Promise.all(flushes);
  expect(nameOnDisk()).toBe('last');
  expect(queue.unsavedCopy(id, workspace)).toBeUndefined();
});

test('`flushAll` also writes sessions that are enqueued in the meantime', async () => {
  const queue = new SessionPersistenceQueue();
  queue.enqueue(sessionOf('one'));
  queue.enqueue(sessionOf('other', { id: 'other' }));
  // Starts the writes of "one" and "other" before it returns. The two versions added below are
  // found by the next round of its loop.
  const flushed = queue.flushAll();
  queue.enqueue(sessionOf('late'));
  queue.enqueue(sessionOf('new', { id: 'new' }));
  await flushed;
  const names = [id, 'other', 'new'].map((each) => loadSession(workspace, each)?.name);
  expect(names).toEqual(['late', 'other', 'new']);
});

test('Changes made at the same time do not lose each other', async () => {
  const stored = sessionOf('stored', { labels: ['running'] });
  await saveSession(stored);
  // This version is only in the queue when the changes begin. It shares the `labels` array with
  // `stored`, so a change without a copy would show up in `stored` too.
  sessionPersistenceQueue.enqueue({ ...stored, name: 'newer' });
  // Each call reads the newest version and enqueues its own before its first `await`, so the next
  // call starts from it: 1 label and 20 changes make 21.
  const changes = Array.from({ length: 20 }, (_, number) =>
    updateStoredSession(workspace, id, (session) => session.labels?.push(`label ${number}`)),
  );
  expect(await Promise.all(changes)).not.toContain(false);
  expect(loadSession(workspace, id)).toMatchObject({ name: 'newer', labels: { length: 21 } });
  expect(stored.labels).toEqual(['running']);
  expect(await updateStoredSession(workspace, 'missing', () => {})).toBe(false);
});

test('A write that fails on a full disk is repeated when there is room', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const logged = recordLog('error');
  await saveSession(sessionOf('old'));
  const makeRoom = fillDisk();
  try {
    const content = 'x'.repeat(100_000);
    await saveSession(sessionOf('new', { messages: [{ id: 'm1', type: 'user', content }] }));
    // Starts from the failed version in the queue, not from "old" on the disk. True means that the
    // session exists, not that the write succeeded.
    expect(await updateStoredSession(workspace, id, (session) => (session.isFlagged = true))).toBe(true);
    expect(logged[0]).toEqual([`Failed to write session ${id}:`, expect.any(Error)]);
    expect(nameOnDisk()).toBe('old');
    makeRoom();
    vi.advanceTimersByTime(5000);
    expect(sessionPersistenceQueue.isWriting(id, workspace)).toBe(true);
    await sessionPersistenceQueue.flush(id, workspace);
    expect(loadSession(workspace, id)).toMatchObject({ name: 'new', isFlagged: true, messages: [{ content }] });
  } finally {
    spawnSync('umount', [workspace]);
  }
});

test('A session that is deleted during a write stays deleted', async () => {
  const queue = new SessionPersistenceQueue();
  for (let moment = 0; moment < 40; moment++) {
    queue.enqueue(sessionOf('deleted', { messages: messagesOf(100) }));
    const flushed = queue.flush(id, workspace);
    // Asks for a wait of 0 to 3.9 ms, so that the deletion can hit different steps of the write.
    await sleep(moment / 10);
    // Comes before the removal: a write that then fails finds its session gone from the queue, so
    // it sets no new timer and `flushed` does not reject.
    queue.cancel(id, workspace);
    removeSessionDir(workspace, id);
    await flushed;
    expect([existsSync(getSessionPath(workspace, id)), queue.hasPending(id, workspace)]).toEqual([false, false]);
  }
});

test('An id that is not a folder name is refused', async () => {
  const logged = recordLog('error');
  for (const badId of ['', '..', '../outside', 'a/b']) await saveSession(sessionOf('bad', { id: badId }));
  expect(logged).toHaveLength(4);
  expect(readdirSync(workspace)).toEqual([]);
});

// This program writes three sessions again and again, until it ends at a random moment. Each version of a session has
// its number as the session's name. The program prints the number of the version that must be on the disk.
const program = `
import { pbkdf2 } from 'node:crypto';
import { writeSync } from 'node:fs';
import { saveSession, sessionPersistenceQueue } from './persistence-queue.ts';
const [workspaceRootPath, ending] = process.argv.slice(2);
const messages = ${JSON.stringify(messagesOf(200))};
const copies = { a: 0, b: 0, c: 0 };
const nextCopy = (id) => ({ id, workspaceRootPath, createdAt: 1, name: String(++copies[id]), messages });
const tell = (id) => writeSync(1, JSON.stringify([id, copies[id]]) + '\\n');
for (const id in copies) void write(id);
if (ending === 'exits') {
  keepThreadBusy();
  setTimeout(exit, 100 + Math.random() * 300);
}

async function write(id) {
  while (true) {
    await saveSession(nextCopy(id));
    if (ending === 'is killed') tell(id);
  }
}

// Provokes the fault that this test is about: while the only thread for file operations is busy, a step of a write
// starts late, and could replace the file that the exit handler has written.
function keepThreadBusy() {
  pbkdf2('a', 'b', 100_000, 32, 'sha256', keepThreadBusy);
}

function exit() {
  process.on('exit', () => {
    sessionPersistenceQueue.flushAllSync();
    for (const id in copies) tell(id);
  });
  for (const id in copies) sessionPersistenceQueue.enqueue(nextCopy(id));
  process.exit();
}
`;

test.each(['is killed', 'exits'])('A process that %s during a write leaves whole files', async (ending) => {
  const script = join(root, 'write.mjs');
  buildSync({
    stdin: { contents: program, resolveDir: import.meta.dirname },
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  const runs = Array.from({ length: 12 }, async () => {
    const folder = mkdtempSync(join(root, 'run-'));
    const child = spawn(process.execPath, [script, folder, ending], {
      env: { ...process.env, UV_THREADPOOL_SIZE: '1' },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => (output += text));
    if (ending === 'is killed') {
      await once(child.stdout, 'data');
      await sleep(Math.random() * 100);
      child.kill('SIGKILL');
    }
    // `close` comes after the output has ended, unlike `exit`, so no printed line is missing.
    await once(child, 'close');
    const told = output
      .trim()
      .split('\n')
      .map((line): [string, number] => JSON.parse(line));
    // The map keeps the last number for each session: `["a",1]`, `["b",1]`, `["a",2]` become 2 for
    // a and 1 for b.
    for (const [sessionId, copy] of new Map(told)) {
      const session = loadSession(folder, sessionId);
      expect(session?.messages).toHaveLength(200);
      // The disk may be ahead: a process killed between writing version 8 and printing it has told
      // only 7.
      expect(Number(session?.name)).toBeGreaterThanOrEqual(copy);
    }
    return told.length;
  });
  expect(Math.min(...(await Promise.all(runs)))).toBeGreaterThan(0);
});

/**
 * A function declaration, because the program's text above calls it while the module is loading.
 * Each message has 1000 characters of text, so 200 messages make a file of more than 200 kB.
 */
function messagesOf(count: number): StoredMessage[] {
  return Array.from({ length: count }, (_, number) => ({
    id: `m${number}`,
    type: 'user',
    content: 'text '.repeat(200),
  }));
}

/**
 * Makes every write of the session fail. Mounts a small disk for the workspace and fills it. Where mounting is not
 * allowed, creates a folder in the place of the temporary file. Returns a function that lets writes succeed again.
 */
function fillDisk(): () => void {
  // Read before mounting, because the new disk hides the workspace's old content. The file is
  // written again below.
  const session = readFileSync(getSessionFilePath(workspace, id));
  const isMounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', workspace]).status === 0;
  mkdirSync(getSessionPath(workspace, id), { recursive: true });
  writeFileSync(getSessionFilePath(workspace, id), session);
  const obstacle = isMounted ? join(workspace, 'filling') : join(getSessionPath(workspace, id), TEMPORARY_SESSION_FILE);
  if (isMounted) expect(() => writeFileSync(obstacle, Buffer.alloc(2 ** 21))).toThrow('ENOSPC');
  else mkdirSync(obstacle);
  return () => rmSync(obstacle, { recursive: true });
}

test('Writing a very long session takes at most a tenth of the time', async () => {
  const queue = new SessionPersistenceQueue();
  const busyMs = 60;
  const starts: number[] = [];
  const session = {
    ...sessionOf('long'),
    // Called once for each write, when `prepareWrite` copies the session, so `starts` holds the
    // time of each write. The loop blocks the thread as preparing a very long conversation would.
    get messages() {
      const start = performance.now();
      starts.push(start);
      while (performance.now() - start < busyMs);
      return [];
    },
  };
  const change = setInterval(() => queue.enqueue(session), 10);
  await expect.poll(() => starts.length, { timeout: 60_000 }).toBe(3);
  clearInterval(change);
  await queue.flushAll();
  const [first = 0, second = 0, third = 0] = starts;
  // Preparing takes 60 ms and the rest is 20 times as long, so the starts lie about 1260 ms apart
  // or more. A tenth of the time needs only 600.
  expect(Math.min(second - first, third - second)).toBeGreaterThan(10 * busyMs);
});
