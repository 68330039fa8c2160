import { writeFileSync } from 'node:fs';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { formatSessionFile, getSessionFilePath, getSessionPath, loadSession } from '@zorva-agent/shared/sessions';
import { beforeEach, expect, test } from 'vitest';
import { addStreamedText, addToAnswer } from '../session/answer-messages.ts';
import { keepChangesInSaves } from './changes-by-others.ts';
import { ensureMessagesLoaded, getSession } from '../conversation/loading.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { flushSession, persistSession } from './persistence.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { changeSession } from './session-changes.ts';
import { conversation, loadStored, TestWorkspace } from '../session/test-session.ts';

let workspace: TestWorkspace;
let session: ManagedSession;

beforeEach(async () => {
  workspace = new TestWorkspace();
  session = await workspace.addSession('calm-river', { name: 'Old' });
  keepChangesInSaves(workspace.registry);
});

const answer: StoredMessage = { id: 'message-3', type: 'assistant', content: 'From elsewhere', timestamp: 4e12 };

/** Changes the session's file as another instance of the application would. */
function writeElsewhere(change: (stored: StoredSession) => void): void {
  const { rootPath } = session.workspace;
  const stored = loadSession(rootPath, session.id);
  if (!stored) throw new Error('There is no session');
  change(stored);
  const folder = getSessionPath(rootPath, session.id);
  writeFileSync(getSessionFilePath(rootPath, session.id), formatSessionFile(stored, folder));
}

const contents = (messages: readonly { content: string }[] = []) => messages.map(({ content }) => content);

test.each(['opened', 'never opened'])(
  'flagging a session that was %s keeps what others have written',
  async (state) => {
    if (state === 'opened') await ensureMessagesLoaded(session);
    writeElsewhere((stored) => {
      stored.name = 'New';
      stored.messages.push(answer);
    });
    await changeSession(session, { type: 'session_flagged' });
    expect(loadStored(session)).toMatchObject({ name: 'New', isFlagged: true, messages: [...conversation, answer] });
    expect(session.name).toBe('New');
  },
);

test('a session that is opened again shows what others have written since', async () => {
  await getSession(workspace.registry, session.id);
  writeElsewhere(({ messages }) => {
    messages[1] = { id: 'message-2', type: 'assistant', content: 'Fixed for good' };
    messages.push(answer);
  });
  const shown = await getSession(workspace.registry, session.id);
  expect(contents(shown?.messages)).toEqual(['Fix the build', 'Fixed for good', 'From elsewhere']);
  expect(workspace.events).toMatchObject([{ type: 'conversation_changed', sessionId: session.id }]);
});

test('windows follow what another instance has read or set', async () => {
  const changes = { hasUnread: true, thinkingLevel: 'max', enabledSourceSlugs: ['github'] } as const;
  writeElsewhere((stored) => Object.assign(stored, changes));
  await ensureMessagesLoaded(session);
  expect(session).toMatchObject(changes);
  expect(workspace.events).toMatchObject([
    { type: 'unread_changed', hasUnread: true },
    { type: 'thinking_level_changed', thinkingLevel: 'max' },
    { type: 'sources_changed', enabledSourceSlugs: ['github'] },
  ]);
});

test('a message that another instance is about to send is not sent from here too', async () => {
  writeElsewhere(({ messages }) => {
    messages.push({ ...answer, type: 'user', timestamp: 3, isQueued: true, queuedBy: 'another' });
  });
  await ensureMessagesLoaded(session);
  expect([session.messages.length, session.messageQueue]).toEqual([3, []]);
});

test('when two instances answer at once, each save keeps the messages and the changes of the other', async () => {
  await ensureMessagesLoaded(session);
  session.turn = new RunningTurn(session.id, { messageId: 'message-1', text: 'Hello' });
  const call = addToAnswer(session, { role: 'tool', content: 'Running', toolStatus: 'executing' });
  persistSession(session);
  await flushSession(session);
  writeElsewhere((stored) => {
    stored.name = 'New';
    stored.isFlagged = true;
    stored.messages.push(answer);
  });
  Object.assign(call, { content: 'Done', toolStatus: 'completed' });
  Object.assign(session, { isFlagged: false });
  persistSession(session);
  await flushSession(session);
  const stored = loadStored(session);
  expect(stored).toMatchObject({ name: 'New', isFlagged: false });
  expect(contents(stored?.messages).toSorted()).toEqual(['Done', 'Fix the build', 'Fixed', 'From elsewhere']);
  expect(contents(session.messages)).toEqual(contents(stored?.messages));
});

test('a partial text from another instance is replaced by the complete text', async () => {
  const partial = { ...answer, content: 'From', isPartial: true };
  writeElsewhere(({ messages }) => void messages.push(partial));
  await ensureMessagesLoaded(session);
  expect(contents(session.messages)).toContain('From');
  // The complete text may be missing from the file, because text between two calls is not stored.
  writeElsewhere((stored) => (stored.messages = [...conversation, { ...answer, id: 'message-4' }]));
  await ensureMessagesLoaded(session);
  expect(contents(session.messages)).toEqual(['Fix the build', 'Fixed', 'From elsewhere']);
});

test('a streaming text is stored as partial, with the id that the complete text will have', async () => {
  await ensureMessagesLoaded(session);
  addStreamedText(session, { type: 'text_delta', text: 'Half' });
  addStreamedText(session, { type: 'text_delta', text: ' a text' });
  await expect.poll(() => session.streamed?.message.content).toBe('Half a text');
  persistSession(session);
  await flushSession(session);
  expect(loadStored(session)?.messages.at(-1)).toMatchObject({ id: session.streamed?.message.id, isPartial: true });
});
