/*
 * Checks which source supplies the title, how its text is cleaned, and where it is cut.
 */
import { expect, test } from 'vitest';
import { getSessionTitle, type SessionLike } from './session-title.ts';

const said = (...texts: string[]) => texts.map((content) => ({ role: 'user' as const, content }));

// In the emoji row, 49 letters and an emoji of two code units make 51. The cut at 50 leaves half
// the emoji, which is dropped, so 49 letters and the ellipsis remain.
test.each<[string, SessionLike, string]>([
  ['a name stands as it is', { name: ' Mine ', messages: said('hello') }, ' Mine '],
  ['the first message comes before the preview', { name: '', preview: 'old', messages: said('new') }, 'new'],
  ['messages that are not loaded', { preview: 'a\n\n\u3000b', messages: [] }, 'a b'],
  ['an edit request is left out', { messages: said('<edit_request>x\ny</edit_request> Add <b>one</b>') }, 'Add one'],
  ['a later message is never used', { messages: said('<edit_request>x</edit_request>', 'later') }, 'New chat'],
  ['fifty letters fit', { preview: 'a'.repeat(50) }, 'a'.repeat(50)],
  ['an emoji is not cut in two', { preview: `${'a'.repeat(49)}😀` }, `${'a'.repeat(49)}…`],
  ['a long paste of brackets', { preview: '<'.repeat(500_000) }, `${'<'.repeat(50)}…`],
])('%s', (_, session, title) => expect(getSessionTitle(session)).toBe(title));
