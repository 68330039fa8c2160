/*
 * Tests creating, changing and deleting sessions on real files, in a new workspace folder for each
 * test. Several tests first put a conversation into the persistence queue without waiting for it,
 * and then call a storage function, which has to respect the waiting write. The results are mostly
 * read back with `loadSession` or from the folder itself, so they show what was stored and not
 * just what a call returned.
 */
import { appendFileSync, cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredMessage } from '@zorva-agent/core';
import { beforeEach, expect, test } from 'vitest';
import { getSessionFilePath, getSessionPath } from '../folders.ts';
import { sessionPersistenceQueue } from '../persistence-queue.ts';
import { loadSession } from '../session-file.ts';
import { listSessions } from '../session-list.ts';
import { createSession, deleteSession, getOrCreateSessionById, updateSessionMetadata } from './storage.ts';

let workspace: string;
beforeEach(() => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
});

const hello: StoredMessage = { id: 'message-1', type: 'user', content: 'Hello' };

test('Changes made at the same time are all kept, also while the conversation waits to be written', async () => {
  const session = await createSession(workspace);
  // Not flushed, so the updates below meet a conversation that is still waiting. If they started
  // from the file instead, `hello` could be lost.
  sessionPersistenceQueue.enqueue({ ...session, messages: [hello] });
  // Each update sets a different field. If each one read the old state and wrote it back on its
  // own, the last write would drop the other two changes.
  await Promise.all([
    updateSessionMetadata(workspace, session.id, { isFlagged: true }),
    updateSessionMetadata(workspace, session.id, { sessionStatus: 'done' }),
    updateSessionMetadata(workspace, session.id, { labels: ['bug'] }),
  ]);
  const changed = { isFlagged: true, sessionStatus: 'done', labels: ['bug'], messages: [hello] };
  expect(loadSession(workspace, session.id)).toMatchObject(changed);
});

test('An update clears only fields that are clearable', async () => {
  const { id } = await createSession(workspace, { name: 'Login', model: 'large' });
  await updateSessionMetadata(workspace, id, { hasUnread: true, sharedId: 'shared', archivedAt: 5 });
  // `name` is only settable, so undefined is ignored. `model` and `hasUnread` are clearable, so
  // the mere presence of their keys clears them.
  await updateSessionMetadata(workspace, id, { name: undefined, model: undefined, hasUnread: undefined });
  const session = loadSession(workspace, id);
  // `sharedId` and `archivedAt` are clearable too, but stay because the second update does not
  // contain their keys.
  expect(session).toMatchObject({ name: 'Login', sharedId: 'shared', archivedAt: 5 });
  expect([session?.model, session?.hasUnread]).toEqual([undefined, undefined]);
});

test('A deleted session stays deleted, and an invalid id deletes nothing', async () => {
  const [kept, deleted] = [await createSession(workspace), await createSession(workspace)];
  // This waiting write would bring the folder back if the deletion did not cancel it.
  sessionPersistenceQueue.enqueue({ ...deleted, messages: [hello] });
  expect(deleteSession(workspace, deleted.id)).toBe(true);
  // Gives a write that was not cancelled the chance to run before the folder is checked.
  await sessionPersistenceQueue.flushAll();
  expect(existsSync(getSessionPath(workspace, deleted.id))).toBe(false);
  // As path parts, an empty id and "." mean the folder of all sessions, and ".." means the
  // workspace. Validation therefore has to come before anything is removed; its error turns into
  // the result false.
  for (const id of ['', '.', '..', `../${kept.id}`, `x/${kept.id}`]) expect(deleteSession(workspace, id)).toBe(false);
  expect(readdirSync(join(workspace, 'sessions'))).toEqual([kept.id]);
});

test('A copied session folder is a separate session, although its file has the id of the original', async () => {
  const original = await createSession(workspace, { name: 'Original' });
  // The copied file still contains the original's id, so only the folder name tells the two
  // sessions apart.
  cpSync(getSessionPath(workspace, original.id), getSessionPath(workspace, 'copy'), { recursive: true });
  // If the id in the file were used here, this would rename the original.
  await updateSessionMetadata(workspace, 'copy', { name: 'Copy' });
  const names = listSessions(workspace).map(({ id, name }) => `${name}: ${id}`);
  expect(names.toSorted()).toEqual(['Copy: copy', `Original: ${original.id}`]);
  deleteSession(workspace, 'copy');
  expect(loadSession(workspace, original.id)?.name).toBe('Original');
});

test('The sessions of a copied workspace are separate, although they have the same ids', async () => {
  const { id } = await createSession(workspace, { name: 'Original' });
  const copy = mkdtempSync(join(homedir(), 'copy-'));
  cpSync(workspace, copy, { recursive: true });
  // Has the same id as the session in `copy`, but belongs to the other workspace.
  const original = { ...(await getOrCreateSessionById(workspace, id)), messages: [hello] };
  sessionPersistenceQueue.enqueue(original);
  await updateSessionMetadata(copy, id, { name: 'Copy' });
  // The empty messages show that the update did not pick up the waiting conversation of the
  // original.
  expect(loadSession(copy, id)).toMatchObject({ name: 'Copy', messages: [] });
  // Must cancel waiting writes for this workspace only. The flush below still has to write `hello`
  // to the original.
  expect(deleteSession(copy, id)).toBe(true);
  await sessionPersistenceQueue.flushAll();
  expect(loadSession(workspace, id)).toMatchObject({ name: 'Original', messages: [hello] });
});

test('A line that cannot be read is kept beside the file when the session is saved', async () => {
  const session = await createSession(workspace);
  const file = getSessionFilePath(workspace, session.id);
  // The first line lacks the quote that ends its content, so it is not valid JSON. The line after
  // it is intact and must survive.
  appendFileSync(file, `{"id":"message-0","type":"user","content":"Long work, one slip}\n${JSON.stringify(hello)}\n`);
  const damaged = readFileSync(file, 'utf8');
  await updateSessionMetadata(workspace, session.id, { isFlagged: true });
  // The first update has already replaced the damaged file, so this one must not make a second
  // copy. The last check expects exactly one.
  await updateSessionMetadata(workspace, session.id, { isFlagged: false });
  expect(loadSession(workspace, session.id)?.messages).toEqual([hello]);
  const folder = getSessionPath(workspace, session.id);
  const kept = readdirSync(folder).filter((name) => name.startsWith('session.jsonl.broken-'));
  expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([damaged]);
});

test('A session with a damaged file is created again with the same id, and the damaged file is kept', async () => {
  await expect(getOrCreateSessionById(workspace, '../outside')).rejects.toThrow('path traversal');
  const file = getSessionFilePath(workspace, 'mine');
  const created = await getOrCreateSessionById(workspace, 'mine');
  // The same `createdAt` shows that the session was found and not created again.
  expect(await getOrCreateSessionById(workspace, 'mine')).toMatchObject({ id: 'mine', createdAt: created.createdAt });
  // Cut off in the middle of a key, so nothing of the session can be loaded.
  writeFileSync(file, '{"id": "mine", "na');
  await getOrCreateSessionById(workspace, 'mine');
  expect(loadSession(workspace, 'mine')?.messages).toEqual([]);
  const broken = readdirSync(getSessionPath(workspace, 'mine')).find((name) => name.startsWith('session.jsonl.broken'));
  expect(broken).toBeDefined();
});
