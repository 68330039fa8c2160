/*
 * Checks what the callbacks of a conversation do with a session in a test workspace. One test sets
 * the messages and the running turn by hand and reads what a new conversation would be told; the
 * other reports an id and reads it back from the stored session.
 */
import type { Message } from '@zorva-agent/core';
import { expect, test, vi } from 'vitest';
import { createConversationCallbacks } from './agent-callbacks.ts';
import { RunningTurn } from './running-turn.ts';
import { loadStored, TestWorkspace } from './test-session.ts';

test('a new conversation hears the last six messages before the one that it answers', async () => {
  const session = await new TestWorkspace().addSession('s');
  const say = (id: string, fields: Partial<Message> = {}): Message => {
    return { id, role: 'user', content: id, timestamp: 1, ...fields };
  };
  session.messages = [
    ...['1', '2', '3', '4', '5'].map((id) => say(id)),
    say('thought', { role: 'assistant', isIntermediate: true }),
    say('Bash', { role: 'tool' }),
    ...['6', '7'].map((id) => say(id, { role: 'assistant' })),
    say('asked now'),
    say('waiting', { isQueued: true }),
  ];
  const outgoing = { messageId: 'asked now', text: '' };
  session.turn = new RunningTurn(session.id, outgoing);
  const told = createConversationCallbacks(session).getRecoveryMessages?.();
  // Of the eleven messages, the thought, the tool call, the waiting one and the one being answered
  // drop out. That leaves 1 to 7, and the cut to six drops 1.
  expect(told?.map(({ content }) => content)).toEqual(['2', '3', '4', '5', '6', '7']);
});

test('the id of the conversation is in the file at once', async () => {
  const session = await new TestWorkspace().addSession('s');
  // A write that waited for the session to be quiet would never come.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  createConversationCallbacks(session).onSdkSessionIdUpdate?.('id-1');
  vi.useRealTimers();
  await expect.poll(() => loadStored(session)?.sdkSessionId).toBe('id-1');
});
