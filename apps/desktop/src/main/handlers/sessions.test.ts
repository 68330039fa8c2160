/*
 * Tests the session requests from the page's side: each test calls the bridge that `startHandlers`
 * returns and checks the answers. Messages that the main process sends to pages are collected in
 * `events`. They arrive some time after the call that causes them, so the tests poll for them
 * instead of reading the list once.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { saveSession } from '@zorva-agent/shared/sessions';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { expect, onTestFinished, test } from 'vitest';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { startHandlers } from './test-handlers.ts';

// Each row holds a command and a part of the expected error message. The first two have no known
// type, the others a known type with a wrong or missing field.
test.each([
  [{ type: 'foo' }, 'Unknown session command: {"type":"foo"}'],
  [null, 'Unknown session command: null'],
  [{ type: 'setThinkingLevel', level: 'high' }, "Invalid thinking level: high. Valid values: 'off', 'think', 'max'"],
  [{ type: 'setPermissionMode', mode: 'root' }, 'Invalid option'],
  [{ type: 'setLabels', labels: 'bug' }, 'expected array'],
  [{ type: 'rename' }, 'expected string'],
])('the command %j fails and changes nothing', async (command, error) => {
  const { bridge, workspace } = await startHandlers();
  const session = await bridge.createSession(workspace.id, { name: 'One' });
  // The cast gets the wrong command past the compiler, so that the check at run time is what
  // answers.
  await expect(bridge.sessionCommand(session.id, command as never)).rejects.toThrow(error);
  // Compares with the session as it was returned on creation, so a change made before the failure
  // would show up here.
  expect(await bridge.getSessionMessages(session.id)).toEqual(session);
});

test('a message for a deleted session is answered by an error and the end of the turn', async () => {
  const { bridge, events } = await startHandlers();
  const error = 'Session gone not found';
  // The handler answers before the turn has run, so even an unknown session is reported as
  // started. The failure follows as events.
  expect(await bridge.sendMessage('gone', 'Hello')).toEqual({ started: true });
  await expect
    .poll(() => events.map(([, event]) => event))
    .toEqual([
      { type: 'error', sessionId: 'gone', error, entry: expect.objectContaining({ role: 'error', content: error }) },
      { type: 'complete', sessionId: 'gone' },
    ]);
  // The two requests treat a missing session differently: one says so in its answer, the other
  // rejects.
  expect(await bridge.sessionCommand('gone', { type: 'copyPath' })).toEqual({ success: false });
  await expect(bridge.setSessionNotes('gone', 'Note', '')).rejects.toThrow('Session not found: gone');
});

test("a session's files are listed without hidden, empty or unreadable entries, and the page is informed of changes", async () => {
  const { bridge, workspace, events } = await startHandlers();
  const { id, sessionFolderPath: folder = '' } = await bridge.createSession(workspace.id);
  expect(await bridge.getSessionFiles(id)).toEqual([]);
  await bridge.watchSessionFiles(id);
  onTestFinished(() => bridge.unwatchSessionFiles());
  // Asking for an unknown session must not end the watch on the first one, whose event is still
  // expected below.
  await bridge.watchSessionFiles('gone');
  // The folder `plans` gets nothing but a hidden file, so it counts as empty and must be missing
  // from the list too.
  for (const path of ['data/B.md', 'data/a.md', 'plans/.hidden', '.codex-home/auth.json'])
    writeFile(join(folder, path), 'x');
  // The target of this link does not exist, so the entry can be listed by name but not read.
  symlinkSync('nowhere', join(folder, 'data/broken'));
  await expect.poll(() => events).toContainEqual([IPC_CHANNELS.SESSION_FILES_CHANGED, id]);

  // Both calls pass the same last argument, as two windows would that started from the same notes.
  // The second text must be added to the first and not replace it.
  await bridge.setSessionNotes(id, 'メモ', '');
  await bridge.setSessionNotes(id, 'Another window', '');
  expect(await bridge.getSessionNotes(id)).toBe('メモ\nAnother window');
  // `toMatchObject` compares the length of arrays, so an extra entry would fail the test. `a.md`
  // comes before `B.md`, which shows that the order ignores case. The size is 1 because each file
  // holds one character.
  expect(await bridge.getSessionFiles(id)).toMatchObject([
    { name: 'data', children: [{ name: 'a.md', size: 1, path: join(folder, 'data/a.md') }, { name: 'B.md' }] },
    { name: 'notes.md' },
  ]);
});

test('each page follows the files of the session that it shows', async () => {
  const { bridge, openPage, workspace, events } = await startHandlers();
  const other = openPage(2);
  const sessions = await Promise.all([1, 2].map(() => bridge.createSession(workspace.id)));
  // Pairs the sessions with the pages by position: the first page watches the first session, the
  // second page the other.
  await Promise.all(sessions.map(({ id }, at) => [bridge, other][at]?.watchSessionFiles(id)));
  onTestFinished(() => bridge.unwatchSessionFiles());
  for (const { sessionFolderPath = '' } of sessions) writeFile(join(sessionFolderPath, 'data/a.md'), 'x');
  for (const { id } of sessions) {
    await expect.poll(() => events).toContainEqual([IPC_CHANNELS.SESSION_FILES_CHANGED, id]);
  }
  await other.unwatchSessionFiles();
  // Empties the array in place, because new events are added to this same array. Events of the
  // first round would otherwise spoil the exact comparison below.
  events.length = 0;
  for (const { sessionFolderPath = '' } of sessions) writeFile(join(sessionFolderPath, 'data/b.md'), 'x');
  // The list must hold exactly one event. The second session's file has changed as well, but no
  // page watches it now.
  await expect.poll(() => events).toEqual([[IPC_CHANNELS.SESSION_FILES_CHANGED, sessions[0]?.id]]);
});

test('the search leaves out hidden sessions', async () => {
  const { bridge, workspace } = await startHandlers();
  for (const id of ['shown', 'hidden']) {
    const messages = [{ id: 'message', type: 'user' as const, content: 'needle' }];
    // The two sessions have the same message, so only the `hidden` flag can explain why one of
    // them is not found.
    await saveSession({ id, workspaceRootPath: workspace.rootPath, createdAt: 1, hidden: id === 'hidden', messages });
  }
  // The sessions were written straight to disk. This request makes the session manager initialize,
  // and the search handler later asks the manager which sessions are hidden.
  await bridge.getSessions();
  expect(await bridge.searchSessionContent(workspace.id, 'needle')).toMatchObject([{ sessionId: 'shown' }]);
});
