/*
 * Takes the lifecycle manager through the calls of a turn and checks what can be read from it
 * afterwards: whether a stopped conversation has anything to continue, why it was stopped, and
 * what the listener was told. Each test makes its own manager, so no state passes between them.
 */
import { expect, test } from 'vitest';
import { createSessionLifecycleManager, type SessionLifecycleState } from './session-lifecycle.ts';

// Either record is enough by itself: content sets `hasReceivedContent`, and a completed message
// raises `messageCount` to 1.
test.each(['recordContentReceived', 'recordMessageComplete'] as const)(
  'after %s a stop leaves something to go on with, until a reset',
  (record) => {
    const lifecycle = createSessionLifecycleManager({ sessionId: 'one' });
    lifecycle.recordMessageStart();
    expect(lifecycle.shouldClearSessionOnAbort()).toBe(true);
    lifecycle[record]();
    expect(lifecycle.shouldClearSessionOnAbort()).toBe(false);
    lifecycle.reset();
    expect(lifecycle.shouldClearSessionOnAbort()).toBe(true);
  },
);

test('the reason of a stop can be read once, and is cleared with the conversation', () => {
  const lifecycle = createSessionLifecycleManager({ sessionId: 'one' });
  // Each pair holds the previous reason, which the setter returns, and whether the new reason is a
  // stop by the user.
  expect([lifecycle.setAbortReason('redirect'), lifecycle.wasUserAbort()]).toEqual([null, false]);
  expect([lifecycle.setAbortReason('user_stop'), lifecycle.wasUserAbort()]).toEqual(['redirect', true]);
  expect([lifecycle.consumeAbortReason(), lifecycle.consumeAbortReason()]).toEqual(['user_stop', null]);
  for (const end of ['deactivate', 'reset'] as const) {
    lifecycle.setAbortReason('timeout');
    lifecycle[end]();
    expect(lifecycle.getAbortReason()).toBeNull();
  }
});

test('the listener gets a copy at each change, and is notified only of the first content', () => {
  const states: SessionLifecycleState[] = [];
  const lifecycle = createSessionLifecycleManager({ sessionId: 'one', onStateChange: (state) => states.push(state) });
  lifecycle.recordMessageStart();
  lifecycle.recordContentReceived();
  lifecycle.recordContentReceived();
  lifecycle.recordMessageComplete();
  lifecycle.deactivate();
  lifecycle.reset();
  // Six calls give four states, because the start of a message and the second content change only
  // the activity time.
  expect(states).toMatchObject([
    { hasReceivedContent: true, messageCount: 0 },
    { messageCount: 1, isActive: true },
    { isActive: false },
    { sessionId: 'one', isActive: true, messageCount: 0, hasReceivedContent: false },
  ]);
});
