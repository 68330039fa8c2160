/*
 * Stores a message and reads it back, so that `messageToStored` and `storedToMessage` stay inverse
 * for the fields that are saved.
 */
import type { Message } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { messageToStored, storedToMessage } from './messages.ts';

test('a stored message is read back unchanged, without the fields of pages, and the search finds its line', () => {
  const message: Message = {
    role: 'tool',
    content: 'done',
    timestamp: 7,
    id: 'msg-1',
    toolInput: { path: 'a' },
    isError: false,
  };
  const stored = messageToStored({
    ...message,
    isStreaming: false,
    isPending: true,
    infoLevel: 'info',
    statusType: 'compacting',
  });
  // `id` and `type` must stay the first two keys, because the search goes by how a line begins.
  expect(JSON.stringify(stored)).toMatch(/^{"id":"msg-1","type":"tool",/);
  expect(storedToMessage(stored)).toStrictEqual(message);
});
