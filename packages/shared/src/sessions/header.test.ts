/*
 * Checks what the session list gets from a conversation: a short preview of the first user
 * message, and the count, role and id taken from the messages. All cases use plain message
 * objects, without a session file.
 */
import type { StoredMessage } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { createSessionHeader, extractPreview } from './header.ts';

const message = (type: StoredMessage['type'], content: string): StoredMessage => ({ id: content, type, content });

// The emoji takes two UTF-16 units, at positions 150 and 151, so the cut drops it whole and leaves
// 149 characters.
test.each([
  [
    'tags and mentions',
    '<edit_request>\n<a>old</a>\n</edit_request>Please\u3000fix [file:src/a b.ts] <b>and</b> [skill:team:lint] [source:x] [folder:/y]',
    'Please fix and',
  ],
  ['skills of a project, and of a folder with a blank', '[skill:.agents:lint] it [skill:My Work:tidy]', 'it'],
  ['mentions only', '[skill:lint]', undefined],
  ['what only looks like one', 'if a < b then [file:] [skill:]', 'if a < b then [file:] [skill:]'],
  ['a long text', 'x'.repeat(200), 'x'.repeat(150)],
  ['a cut inside a character', `${'x'.repeat(149)}😀`, 'x'.repeat(149)],
])('The preview of %s', (_, content, preview) => {
  // The messages around the tested one show that an earlier answer and a later question do not get
  // into the preview.
  expect(extractPreview([message('assistant', 'Hello'), message('user', content), message('user', 'later')])).toBe(
    preview,
  );
});

test('A long text with many opening brackets does not slow down saving', () => {
  // No edit request is ever closed, and no ">" follows the first "a < b". A search that restarted
  // at each "<" would read up to two million characters every time.
  const content = '<edit_request>'.repeat(50_000) + 'a < b; '.repeat(200_000);
  expect(extractPreview([message('user', content)])).toHaveLength(150);
});

test('The header has the id of the last answer, not of a text between tool calls', () => {
  const messages = [message('user', 'question'), message('assistant', 'answer'), message('assistant', 'thought')];
  // This message counts for `messageCount` and `lastMessageRole`, but `lastFinalMessageId` passes
  // over it to "thought".
  const last = { ...message('assistant', 'thinking'), isIntermediate: true };
  const session = { id: 'a', workspaceRootPath: '/w', createdAt: 1, messages: [...messages, last] };
  expect(createSessionHeader(session)).toMatchObject({
    messageCount: 4,
    lastMessageRole: 'assistant',
    lastFinalMessageId: 'thought',
  });
  // An "info" message is not among the roles that a header may contain.
  expect(createSessionHeader({ ...session, messages: [message('info', 'x')] }).lastMessageRole).toBeUndefined();
});
