/*
 * Changes a session's file behind the back of the session in memory, and checks what both hold
 * afterwards. Edits go through `writeElsewhere`, which writes the file directly, while the
 * session's own saves go through `persistSession` and `flushSession`. The other version is noticed
 * in one of three ways: by opening the session, by saving it, or by `takeOverChanges`. Tests await
 * `flushSession` before they read the file, because a save may still be waiting. Most expectations
 * compare both sides, since a merge that reaches only one of them would be undone or repeated by
 * the next save.
 */
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { formatSessionFile, getSessionFilePath, getSessionPath, loadSession } from '@zorva-agent/shared/sessions';
import { beforeEach, describe, expect, test } from 'vitest';
import { ensureMessagesLoaded, getSession } from '../conversation/loading.ts';
import { tellOfKeptFiles } from '../list/kept-files.ts';
import { addStreamedText, addToAnswer } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { storedToMessage } from '../session/messages.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { conversation, loadStored, TestAgent, TestWorkspace } from '../session/test-session.ts';
import { keepChangesInSaves, takeOverChanges } from './changes-by-others.ts';
import { flushSession, isAheadOfFile, persistSession } from './persistence.ts';
import { changeSession } from './session-changes.ts';

let workspace: TestWorkspace;
let session: ManagedSession;

beforeEach(async () => {
  workspace = new TestWorkspace();
  // The messages are not loaded yet: `session.messages` is empty although the file has two. A test
  // that needs them in memory calls `ensureMessagesLoaded` first.
  session = await workspace.addSession('calm-river', { name: 'Old' });
  keepChangesInSaves(workspace.registry);
});

/**
 * The time is far in the future, so this message sorts after those that a test creates with the
 * current time.
 */
const answer: StoredMessage = { id: 'message-3', type: 'assistant', content: 'From elsewhere', timestamp: 4e12 };

/** Changes the session's file as another instance of the application would. */
function writeElsewhere(change: (stored: StoredSession) => void): void {
  const { rootPath } = session.workspace;
  // Starts from the file and not from `session`, so that unsaved changes in memory do not slip
  // into the other instance's version.
  const stored = loadSession(rootPath, session.id);
  if (!stored) throw new Error('There is no session');
  change(stored);
  const folder = getSessionPath(rootPath, session.id);
  writeFileSync(getSessionFilePath(rootPath, session.id), formatSessionFile(stored, folder));
}

/**
 * The default covers `loadStored(session)?.messages` when nothing could be loaded. The comparison
 * then fails with an empty list and not with a TypeError.
 */
const contents = (messages: readonly { content: string }[] = []) => messages.map(({ content }) => content);

test.each(['opened', 'never opened'])(
  'flagging a session that was %s keeps what others have written',
  async (state) => {
    // Without this call, the session is flagged while its list of messages is still empty. Saving
    // that empty list would erase the conversation.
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
    // The id is already known, so the text must be replaced in its place. Three messages are
    // expected, not four.
    messages[1] = { id: 'message-2', type: 'assistant', content: 'Fixed for good' };
    messages.push(answer);
  });
  const shown = await getSession(workspace.registry, session.id);
  expect(contents(shown?.messages)).toEqual(['Fix the build', 'Fixed for good', 'From elsewhere']);
  // The lengths of the lists must match too, so the first opening, which found nothing new, must
  // not have sent an event.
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
    // `queuedBy` names another instance, so the message appears as the third of the conversation,
    // but must not enter `messageQueue`. Otherwise the agent would get it twice.
    messages.push({ ...answer, type: 'user', timestamp: 3, isQueued: true, queuedBy: 'another' });
  });
  await ensureMessagesLoaded(session);
  expect([session.messages.length, session.messageQueue]).toEqual([3, []]);
});

test('when two instances answer at once, each save keeps the messages and the changes of the other', async () => {
  await ensureMessagesLoaded(session);
  // `addToAnswer` looks for the end of the answer to this turn's message. No user message follows
  // `message-1`, so the tool call goes to the end of the list.
  session.turn = new RunningTurn(session.id, { messageId: 'message-1', text: 'Hello' });
  const call = addToAnswer(session, { role: 'tool', content: 'Running', toolStatus: 'executing' });
  persistSession(session);
  await flushSession(session);
  writeElsewhere((stored) => {
    stored.name = 'New';
    stored.isFlagged = true;
    stored.messages.push(answer);
  });
  // `call` is the object in `session.messages`, so this changes the conversation itself. The file
  // still has the call as "Running", and the merge must not bring that back.
  Object.assign(call, { content: 'Done', toolStatus: 'completed' });
  // Both sides have now changed `isFlagged`, and the value from here wins. `name` was changed only
  // elsewhere, so "New" is kept.
  Object.assign(session, { isFlagged: false });
  persistSession(session);
  await flushSession(session);
  const stored = loadStored(session);
  expect(stored).toMatchObject({ name: 'New', isFlagged: false });
  expect(contents(stored?.messages).toSorted()).toEqual(['Done', 'Fix the build', 'Fixed', 'From elsewhere']);
  expect(contents(session.messages)).toEqual(contents(stored?.messages));
});

describe('when a sync tool replaces the file by another version', () => {
  const file = () => getSessionFilePath(session.workspace.rootPath, session.id);
  const question: StoredMessage = { id: 'message-3', type: 'user', content: 'And now?', timestamp: 3 };
  const reply: StoredMessage = { id: 'message-4', type: 'assistant', content: 'Now too', timestamp: 4 };
  let older: Buffer;

  beforeEach(async () => {
    await ensureMessagesLoaded(session);
    persistSession(session);
    await flushSession(session);
    // Must be read between the two saves: it holds the name "Old" and two messages, while memory
    // goes on to "Better" and four.
    older = readFileSync(file());
    await sleep(2);
    // `storedToMessage` marks the messages as read from the file, which `createMessage` would not
    // do.
    session.messages.push(...[question, reply].map(storedToMessage));
    Object.assign(session, { name: 'Better' });
    persistSession(session);
    await flushSession(session);
  });

  test.each(['an older one', 'a deleted one'])('%s gets everything back, and nothing changes here', async (version) => {
    const agent = new TestAgent(session);
    session.agent = agent;
    if (version === 'an older one') writeFileSync(file(), older);
    else rmSync(file());
    takeOverChanges(session);
    await flushSession(session);
    expect(loadStored(session)?.name).toBe('Better');
    expect(contents(loadStored(session)?.messages)).toEqual(['Fix the build', 'Fixed', 'And now?', 'Now too']);
    // The conversation here is already the newer one, so windows have nothing to update and the
    // agent can keep its context.
    expect([workspace.events, agent.isDisposed]).toEqual([[], false]);
  });

  test('one from a second computer is merged with it, and then both instances stay quiet', async () => {
    const clockBehind = { ...answer, id: 'theirs', timestamp: 1 };
    // `writeElsewhere` then builds on the old version. The file gets four messages, two of them
    // unknown here, and lacks the two that were added here.
    writeFileSync(file(), older);
    writeElsewhere(({ messages }) => void messages.push({ ...question, id: 'asked', content: 'Theirs' }, clockBehind));
    takeOverChanges(session);
    await flushSession(session);
    const merged = ['Fix the build', 'Fixed', 'Theirs', 'From elsewhere', 'And now?', 'Now too'];
    const merges = [contents(loadStored(session)?.messages), contents(session.messages)];
    expect(merges.map((each) => each.toSorted())).toEqual([merged.toSorted(), merged.toSorted()]);
    expect(merges[0]).toEqual(merges[1]);
    // The answer stays behind its question, although its time is earlier.
    expect(merges[0]?.indexOf('From elsewhere')).toBe((merges[0]?.indexOf('Theirs') ?? 0) + 1);
    const times = session.messages.map(({ timestamp }) => timestamp);
    // "Theirs" has time 3 and its answer has time 1, so both times cannot survive unchanged.
    // Windows sort by time and would otherwise show the answer before its question.
    expect(times).toEqual(times.toSorted((a, b) => a - b));

    // Moves the first two messages to the end: the same six messages in another order. Memory must
    // adopt that order without writing, or two instances could keep rewriting the file for each
    // other.
    writeElsewhere((stored) => (stored.messages = stored.messages.slice(2).concat(stored.messages.slice(0, 2))));
    const written = readFileSync(file());
    takeOverChanges(session);
    expect(isAheadOfFile(session)).toBe(false);
    expect(readFileSync(file())).toEqual(written);
    expect(contents(session.messages)).toEqual(contents(loadStored(session)?.messages));
  });

  test.each(['the first bytes', 'half of a line', 'nothing'])(
    'one that arrives slowly is awaited after %s',
    async (start) => {
      writeElsewhere(({ messages }) => void messages.push(answer, { ...answer, id: 'last', content: 'The last one' }));
      const arriving = readFileSync(file());
      const length = { 'the first bytes': 9, 'half of a line': arriving.length - 9, nothing: 0 }[start];
      writeFileSync(file(), arriving.subarray(0, length));
      takeOverChanges(session);
      // The save starts while the file is incomplete and is awaited only after the rest has
      // arrived. If it did not wait, the rest would be appended to a file that was already
      // rewritten.
      const flushed = flushSession(session);
      await sleep(100);
      appendFileSync(file(), arriving.subarray(length));
      await flushed;
      expect(contents(loadStored(session)?.messages).slice(-2)).toEqual(['From elsewhere', 'The last one']);
      expect(contents(session.messages)).toEqual(contents(loadStored(session)?.messages));
    },
  );

  test('a damaged one is replaced, and a copy of it is kept and named in the conversation', async () => {
    tellOfKeptFiles(workspace.registry);
    // The first line is not valid JSON, the second is a whole message, and the third is cut off.
    writeFileSync(file(), `{"id": "dam\n${JSON.stringify(answer)}\n{"id": "message-`);
    const damaged = readFileSync(file(), 'utf8');
    takeOverChanges(session);
    await flushSession(session);
    const kept = readdirSync(dirname(file())).filter((name) => name.includes('broken'));
    expect(kept.map((name) => readFileSync(join(dirname(file()), name), 'utf8'))).toEqual([damaged]);
    // The notice may be added after the save has ended, hence the polling. It needs a save of its
    // own, and makes the fifth message after the four from here.
    await expect.poll(() => session.messages.at(-1)?.content).toContain(kept[0]);
    await flushSession(session);
    expect(loadStored(session)).toMatchObject({ name: 'Better', hasUnread: true });
    expect(contents(loadStored(session)?.messages).toSorted()).toEqual(contents(session.messages).toSorted());
    expect(session.messages).toHaveLength(5);
  });

  test('a message that is answered here does not wait again', async () => {
    writeElsewhere(({ messages }) => {
      // Replaces the last two messages: the question returns under its own id but queued, and the
      // reply has an unknown id. The question has its answer here, so the mark must go, while the
      // other reply is added as the fifth message.
      messages.splice(2, 2, { ...question, isQueued: true }, { ...reply, id: 'theirs' });
    });
    takeOverChanges(session);
    await flushSession(session);
    expect(loadStored(session)?.messages.some(({ isQueued }) => isQueued)).toBe(false);
    expect(session.messages).toHaveLength(5);
  });
});

test('a partial text from another instance is replaced by the complete text', async () => {
  const partial = { ...answer, content: 'From', isPartial: true };
  writeElsewhere(({ messages }) => void messages.push(partial));
  await ensureMessagesLoaded(session);
  expect(contents(session.messages)).toContain('From');
  // The complete text may be missing from the file, because text between two calls is not stored.
  writeElsewhere((stored) => (stored.messages = [...conversation, { ...answer, id: 'message-4' }]));
  // The partial text has the id `message-3` and the complete one `message-4`, so matching ids is
  // not enough to find what is replaced.
  await ensureMessagesLoaded(session);
  expect(contents(session.messages)).toEqual(['Fix the build', 'Fixed', 'From elsewhere']);
});

test('a streaming text is stored as partial, with the id that the complete text will have', async () => {
  await ensureMessagesLoaded(session);
  addStreamedText(session, { type: 'text_delta', text: 'Half' });
  // Joins the first piece in `unsent` before the timer of 50 ms fires, so both reach
  // `streamed.message` together.
  addStreamedText(session, { type: 'text_delta', text: ' a text' });
  await expect.poll(() => session.streamed?.message.content).toBe('Half a text');
  persistSession(session);
  await flushSession(session);
  expect(loadStored(session)?.messages.at(-1)).toMatchObject({ id: session.streamed?.message.id, isPartial: true });

  // Another instance saves the session while the text is being written.
  writeElsewhere((stored) => (stored.isFlagged = true));
  // The file already has the partial text from the first save. It must be recognised as the text
  // that is streaming here, and not be kept as a fourth message.
  persistSession(session);
  await flushSession(session);
  expect(contents(loadStored(session)?.messages)).toEqual(['Fix the build', 'Fixed', 'Half a text']);
  expect(session.isFlagged).toBe(true);
});
