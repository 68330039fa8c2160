/*
 * Checks what listSessions returns for session folders that the tests create as real files in a
 * temporary workspace. Most folders get a hand-written header line, and one session is saved
 * through the persistence queue so that listing overlaps with a running write. A listing also
 * starts a clean-up in the background, so a test of its effect has to wait for it.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { StoredMessage } from '@zorva-agent/core';
import { beforeEach, expect, test } from 'vitest';
import { listUnusableNames } from './copied-sessions.ts';
import {
  ensureSessionDir,
  getSessionFilePath,
  getSessionPath,
  getSessionPlansPath,
  SESSION_FILE,
  TEMPORARY_SESSION_FILE,
} from './folders.ts';
import { saveSession, sessionPersistenceQueue } from './persistence-queue.ts';
import { listSessions } from './session-list.ts';

let workspace: string;
// The clean-up runs once per process and workspace path, so a path shared between tests would
// count as cleaned after the first listing.
beforeEach(() => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
});

function writeHeader(id: string, header: Record<string, unknown>): void {
  const file = getSessionFilePath(workspace, id);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `${JSON.stringify({ id, createdAt: 1, lastUsedAt: 1, ...header })}\n`);
}

const listedIds = () => listSessions(workspace).map(({ id }) => id);

test('Lists the most recently written session first, reads headers of any length, and names damaged files', () => {
  writeHeader('old', { lastUsedAt: 1 });
  // The label has 10,000 characters, or 30,000 bytes in UTF-8, so a reader that takes the file in
  // small pieces must join them without splitting a character.
  writeHeader('long', { lastUsedAt: 2, labels: ['長い'.repeat(5000)] });
  writeHeader('new', { lastUsedAt: 3 });
  writeHeader('old backup', {});
  mkdirSync(getSessionPath(workspace, 'empty'));
  mkdirSync(getSessionPath(workspace, 'damaged'));
  // The JSON stops inside a string. The session still gets an entry, while the folder "empty",
  // which has no session file, gets none.
  writeFileSync(getSessionFilePath(workspace, 'damaged'), '{"id": "dam');
  const [damaged, ...others] = listSessions(workspace);
  expect(damaged).toMatchObject({ id: 'damaged', preview: 'このセッションのファイルを読み取れません' });
  expect(others.map(({ id }) => id)).toEqual(['new', 'long', 'old']);
});

test('Listing a missing workspace creates no folder', () => {
  const missing = join(workspace, 'not mounted');
  expect(listSessions(missing)).toEqual([]);
  expect(existsSync(missing)).toBe(false);
});

test('A session keeps its status, also from an old file, and one that the workspace no longer has', () => {
  writeHeader('gone', { sessionStatus: 'blocked' });
  writeHeader('old', { todoState: 'done' });
  writeHeader('none', {});
  const statuses = Object.fromEntries(listSessions(workspace).map(({ id, sessionStatus }) => [id, sessionStatus]));
  expect(statuses).toEqual({ gone: 'blocked', old: 'done', none: 'todo' });
});

test('Deletes the files of an interrupted write, but not those of a running one', async () => {
  const leftover = join(getSessionPath(workspace, 'interrupted'), TEMPORARY_SESSION_FILE);
  mkdirSync(dirname(leftover), { recursive: true });
  writeFileSync(leftover, '{');
  ensureSessionDir(workspace, 'begun');
  writeFileSync(join(ensureSessionDir(workspace, 'damaged'), SESSION_FILE), '{');
  writeFileSync(join(ensureSessionDir(workspace, 'half-deleted'), 'plans', 'plan.md'), 'Mine');
  // The large message keeps the write going for a while, so that the clean-up meets a temporary
  // file that is still in use.
  const messages: StoredMessage[] = [{ id: 'message-1', type: 'user', content: 'x'.repeat(2_000_000) }];
  const saved = saveSession({ id: 'running', workspaceRootPath: workspace, createdAt: 1, messages });
  // The first listing in this loop starts the clean-up. Listing is synchronous, so without the
  // pause neither the write nor the clean-up could proceed, and the loop would not end.
  while (sessionPersistenceQueue.isWriting('running', workspace)) {
    listSessions(workspace);
    await setImmediate();
  }
  await saved;
  const folders = () => readdirSync(join(workspace, 'sessions')).toSorted();
  // Polls because listSessions does not wait for the clean-up. "interrupted" and "begun" hold no
  // other files and disappear, while plan.md keeps "half-deleted" on the disk, though not in the
  // list.
  await expect.poll(folders).toEqual(['damaged', 'half-deleted', 'running']);
  expect(existsSync(join(getSessionPath(workspace, 'half-deleted'), 'plans', 'plan.md'))).toBe(true);
  expect(listedIds()).toEqual(['running', 'damaged']);
});

test('An entry contains the number of plans when it is sent to a page', () => {
  writeHeader('planned', {});
  const plans = getSessionPlansPath(workspace, 'planned');
  mkdirSync(plans);
  // The getter returns undefined instead of 0, and JSON.stringify leaves such a field out.
  expect(JSON.stringify(listSessions(workspace))).not.toContain('planCount');
  for (const name of ['a.md', 'b.md', 'notes.txt']) writeFileSync(join(plans, name), '');
  expect(JSON.stringify(listSessions(workspace))).toContain('"planCount":2');
});

test('a session whose file is a link to a device is not read, because some devices never end', () => {
  for (const id of ['linked', 'linked (copy)']) {
    mkdirSync(getSessionPath(workspace, id), { recursive: true });
    // Reading /dev/null ends at once, so a reader that did open the link would not hang the test.
    symlinkSync('/dev/null', getSessionFilePath(workspace, id));
  }
  expect([listedIds(), listUnusableNames(workspace)]).toEqual([[], []]);
});

test('A time that is no date counts as missing, because the windows could not show any session otherwise', () => {
  // JSON can store 1e300, but a Date reaches only 8.64e15 milliseconds, and formatting a later one
  // throws.
  writeHeader('late', { createdAt: 1e300, lastMessageAt: 1e300 });
  expect(listSessions(workspace)).toMatchObject([{ createdAt: 0, lastMessageAt: undefined }]);
});
