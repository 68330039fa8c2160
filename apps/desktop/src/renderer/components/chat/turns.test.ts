import type { Message } from '@zorva-agent/core';
import { groupMessagesByTurn } from '@zorva-agent/ui/chat/turn-utils.ts';
import { expect, test } from 'vitest';
import { createTurnGrouper } from './turns.ts';

const message = (timestamp: number, role: Message['role'], more?: Partial<Message>): Message => ({
  id: `m${timestamp}`,
  timestamp,
  role,
  content: `text ${timestamp}`,
  ...more,
});

test('after any change of the messages, the turns are the same as those of a new grouping', () => {
  let seed = 7;
  const below = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit;
  const roles = ['user', 'assistant', 'tool', 'tool', 'info', 'plan', 'status', 'auth-request'] as const;
  const group = createTurnGrouper();
  let messages: Message[] = [];
  for (let step = 0; step < 600; step++) {
    const index = below(messages.length + 1);
    const old = messages[index];
    const change = below(6);
    if (old && change === 0) messages = messages.toSpliced(index, 1);
    else if (old && change === 1) messages = messages.with(index, { ...old, toolResult: 'done', content: `${step}` });
    else {
      // Some messages arrive late and belong further up.
      const time = step - (change === 2 ? below(9) + 0.5 : 0);
      const more = { id: `id${step}`, isIntermediate: below(2) === 0, toolName: 'Read' };
      messages = [...messages, message(time, roles[below(roles.length)] ?? 'user', more)];
    }
    const isWorking = below(2) === 0;
    const turns = group(messages, isWorking);
    expect(turns).toMatchObject(groupMessagesByTurn(messages, isWorking));
    expect(new Set(turns.map(({ turnKey }) => turnKey)).size).toBe(turns.length);
  }
});

test('a turn keeps its key when its first message changes or disappears', () => {
  const group = createTurnGrouper();
  const keyWith = (...messages: Message[]) => group([message(1, 'user'), ...messages]).at(-1)?.turnKey;
  const streaming = message(3, 'assistant', { isPending: true, isStreaming: true });
  const key = keyWith(message(2, 'status'), streaming);
  expect([keyWith(streaming), keyWith({ ...streaming, timestamp: 4, isPending: false })]).toEqual([key, key]);
});

test('a turn without an answer is over once the agent no longer works', () => {
  const messages = [message(1, 'user'), message(2, 'tool', { toolName: 'Bash', toolResult: 'Interrupted' })];
  const group = createTurnGrouper();
  const lastTurn = (isWorking: boolean) => group(messages, isWorking).at(-1);
  expect(lastTurn(true)).toMatchObject({ isComplete: false });
  expect(lastTurn(false)).toMatchObject({ isComplete: true });
});

test('streaming text changes only one turn, and only one row in it', () => {
  const settled = [
    message(1, 'user'),
    message(2, 'assistant'),
    message(3, 'user'),
    message(4, 'tool', { toolName: 'Read', toolResult: 'x' }),
    message(5, 'plan'),
    message(6, 'tool', { toolName: 'Bash', toolInput: { command: 'ls' }, toolResult: 'x' }),
  ];
  const streaming = (content: string) => message(7, 'assistant', { content, isPending: true, isStreaming: true });
  const group = createTurnGrouper();
  const before = group([...settled, streaming('a')]);
  const after = group([...settled, streaming('ab')]);
  expect(after.map((turn, index) => turn === before[index])).toEqual([true, true, true, true, false]);
  const [rowsBefore, rowsAfter] = [before, after].map((turns) => turns.findLast((turn) => turn.type === 'assistant'));
  expect(rowsAfter?.activities[0]).toBe(rowsBefore?.activities[0]);
});
