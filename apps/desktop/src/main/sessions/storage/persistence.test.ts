/*
 * Checks what a save does to the session's file when memory and file differ. Before each test, a
 * session with two messages is written to a new workspace folder, and a managed session is created
 * for it without loading the conversation. The tests then request saves with `persistSession`,
 * wait for them with `flushSession`, and read the file again. They cover sessions that were never
 * opened, changes made directly in the file, unreadable files, deleted sessions and a disk that
 * refuses the write.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredMessage } from '@zorva-agent/core';
import {
  clearPendingPlanExecution,
  deleteSession,
  getSessionFilePath,
  loadSession,
  saveSession,
  setPendingPlanExecution,
} from '@zorva-agent/shared/sessions';
import { beforeEach, expect, test } from 'vitest';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import { createManagedSession, type ManagedSession } from '../session/managed-session.ts';
import { SessionRegistry } from '../session/session-registry.ts';
import { loadStored, TestWorkspace } from '../session/test-session.ts';
import { flushSession, persistSession, tellOfFailedSaves } from './persistence.ts';
import { changeSession } from './session-changes.ts';

const messages: StoredMessage[] = [
  { id: 'message-1', type: 'user', content: 'Hello' },
  { id: 'message-2', type: 'assistant', content: 'Hello!' },
];

let session: ManagedSession;
let file: string;

beforeEach(async () => {
  const rootPath = mkdtempSync(join(homedir(), 'workspace-'));
  const fields = { id: '261221-brave-otter', workspaceRootPath: rootPath, createdAt: 1, sharedUrl: 'https://a.test/1' };
  // The messages and sources are written only to the file and are not among the `fields` that the
  // managed session gets. A save that wrote just what is in memory would lose them.
  await saveSession({ ...fields, messages, enabledSourceSlugs: ['linear'] });
  session = createManagedSession({ id: 'w', name: 'W', rootPath, createdAt: 1 }, fields, () => {});
  file = getSessionFilePath(rootPath, session.id);
});

const stored = () => loadSession(session.workspace.rootPath, session.id);

test('saving a session that was never opened keeps its messages and sources, and removes a cleared field', async () => {
  // `sharedUrl` was set in memory and is now cleared, so it must leave the file.
  // `enabledSourceSlugs` was never in memory, so it must stay.
  Object.assign(session, { isFlagged: true, name: 'Renamed', sharedUrl: undefined });
  persistSession(session);
  await flushSession(session);
  expect(stored()).toMatchObject({ isFlagged: true, name: 'Renamed', messages, enabledSourceSlugs: ['linear'] });
  expect(stored()).not.toHaveProperty('sharedUrl');
});

test.each(['opened', 'never opened'])(
  'a session that was %s keeps its plan until the plan is cleared',
  async (state) => {
    if (state === 'opened') await ensureMessagesLoaded(session);
    const { rootPath } = session.workspace;
    // One save is waiting when the change begins, and another one is requested before it ends.
    const saveAround = async (change: () => Promise<void>) => {
      persistSession(session);
      const changed = change();
      persistSession(session);
      await changed;
      await flushSession(session);
    };
    // The plan is changed by path and id, without touching `session`. The saves around it must
    // neither drop the new plan nor, after the clearing below, bring the old one back.
    await saveAround(() => setPendingPlanExecution(rootPath, session.id, '/plan.md'));
    expect(stored()).toMatchObject({ pendingPlanExecution: { planPath: '/plan.md' }, messages });
    await saveAround(() => clearPendingPlanExecution(rootPath, session.id));
    expect(stored()).not.toHaveProperty('pendingPlanExecution');
  },
);

test('a conversation that cannot be read is not replaced by an empty one', async () => {
  const content = readFileSync(file, 'utf8');
  // Without any opening brace, no JSON object can be parsed, although the file still exists and
  // has content.
  const damaged = content.replaceAll('{', '\0');
  writeFileSync(file, damaged);
  await expect(ensureMessagesLoaded(session)).rejects.toThrow('会話を読み取れません');
  // The session has no messages in memory after the failed load. The file must stay exactly as it
  // is, so that it can still be repaired.
  persistSession(session);
  await flushSession(session);
  expect(readFileSync(file, 'utf8')).toBe(damaged);

  writeFileSync(file, content);
  await ensureMessagesLoaded(session);
  expect(session.messages).toMatchObject([{ content: 'Hello' }, { content: 'Hello!' }]);
});

test('a deleted session is not written again by a late save', async () => {
  await ensureMessagesLoaded(session);
  const registry = new SessionRegistry(() => {});
  registry.add(session);
  registry.remove(session.id);
  deleteSession(session.workspace.rootPath, session.id);
  // Code that still holds the session object can request a save after the session has left the
  // registry and its files are gone.
  persistSession(session);
  await flushSession(session);
  expect(stored()).toBeNull();
});

test('a failed save is reported to the windows once, and made up for when the disk accepts it', async () => {
  const workspace = new TestWorkspace();
  const { registry, events } = workspace;
  const refused = await workspace.addSession('261221-calm-heron');
  await ensureMessagesLoaded(refused);
  tellOfFailedSaves(registry);
  const obstacle = getSessionFilePath(refused.workspace.rootPath, refused.id);
  rmSync(obstacle);
  // A folder that is not empty now has the path of the session's file, so no file can be written
  // or moved there.
  mkdirSync(join(obstacle, 'full'), { recursive: true });

  await changeSession(refused, { type: 'session_flagged' });
  // This second failure adds no further `save_failed`. The flag itself is still announced, because
  // the change stays in memory.
  await expect(flushSession(refused)).rejects.toThrow();
  expect(events.map(({ type }) => type)).toEqual(['save_failed', 'session_flagged']);

  rmSync(obstacle, { recursive: true });
  // No new save is requested here. The flush alone must write the flag that could not be saved
  // before.
  await flushSession(refused);
  expect(loadStored(refused)?.isFlagged).toBe(true);
});
