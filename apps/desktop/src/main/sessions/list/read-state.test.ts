/*
 * Checks when a session counts as read and which session counts as being viewed. The session
 * begins as unread, and its last message is a remark between tool calls, so the read mark has to
 * point to the answer before it. The viewed sessions are kept in a map of the module that outlasts
 * a single test, so each test sets the entry it relies on.
 */
import { beforeEach, expect, test } from 'vitest';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { conversation, loadStored, TestWorkspace } from '../session/test-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { isSessionBeingViewed, markSessionRead, markSessionUnread, setActiveViewingSession } from './read-state.ts';

let workspace: TestWorkspace;
let session: ManagedSession;

beforeEach(async () => {
  workspace = new TestWorkspace();
  const remark = { ...conversation[1], id: 'remark', type: 'assistant', content: 'Now', isIntermediate: true } as const;
  session = await workspace.addSession('one', { hasUnread: true });
  await ensureMessagesLoaded(session);
  session.messages.push({ ...remark, role: 'assistant', timestamp: 2 });
});

test('opening a session marks it as read up to its last answer, unless a turn is running', async () => {
  // A running turn makes the marking return early, so the session stays unread although it is now
  // being viewed.
  session.turn = new RunningTurn(session.id, { messageId: 'message-1', text: '' });
  setActiveViewingSession(workspace.registry, 'one', 'w');
  // The viewing call does not return the promise of its save, so the test waits for the write
  // here.
  await flushSession(session);
  expect(loadStored(session)).toMatchObject({ hasUnread: true });

  session.turn = null;
  setActiveViewingSession(workspace.registry, 'one', 'w');
  await flushSession(session);
  expect(loadStored(session)).toMatchObject({ hasUnread: false, lastReadMessageId: 'message-2' });

  await markSessionUnread(session);
  expect(loadStored(session)).toMatchObject({ hasUnread: true });
  expect(loadStored(session)).not.toHaveProperty('lastReadMessageId');
  await markSessionRead(session);
  expect(loadStored(session)).toMatchObject({ hasUnread: false, lastReadMessageId: 'message-2' });
  // Three events for four attempts: the one during the turn sent nothing.
  const told = [false, true, false].map((hasUnread) => ({ type: 'unread_changed', hasUnread, sessionId: 'one' }));
  expect(workspace.events).toEqual(told);
});

test('at most one session of a workspace is being viewed', async () => {
  const other = await workspace.addSession('two');
  const viewed = () => [session, other].map(isSessionBeingViewed);
  setActiveViewingSession(workspace.registry, 'one', 'w');
  expect(viewed()).toEqual([true, false]);
  setActiveViewingSession(workspace.registry, 'two', 'w');
  expect(viewed()).toEqual([false, true]);
  // Null clears the entry of the named workspace alone, so the session viewed in `w` stays.
  setActiveViewingSession(workspace.registry, null, 'elsewhere');
  expect(viewed()).toEqual([false, true]);
  setActiveViewingSession(workspace.registry, null, 'w');
  expect(viewed()).toEqual([false, false]);
  // Viewing the unread session started a save that was not awaited. It is finished before the test
  // ends.
  await flushSession(session);
});
