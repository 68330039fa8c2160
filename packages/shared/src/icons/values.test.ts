/*
 * Checks which configured icon values are accepted and which icon wins when an item also has an
 * icon file. The table passes raw values to `validateIconValue`, and the last test covers the
 * order of choices in `resolveIcon`.
 */
import { expect, test } from 'vitest';
import { resolveIcon, validateIconValue } from './values.ts';

test.each([
  ['an emoji', '🔥', '🔥'],
  ['a heart drawn as an emoji', '\u2764\uFE0F', '\u2764\uFE0F'],
  ['a family joined of three', '👨\u200D👩\u200D👧', '👨\u200D👩\u200D👧'],
  ['an address with blanks around it', ' https://example.com/a.png ', 'https://example.com/a.png'],
  ['a heart drawn as text', '\u2764', undefined],
  ['two emoji', '🔥🔥', undefined],
  ['an endless family', Array(9).fill('👩').join('\u200D'), undefined],
  ['a scheme in capitals', 'HTTPS://example.com/a.png', undefined],
  ['a relative path', './icon.svg', undefined],
  ['markup', '<svg/>', undefined],
  ['a word', 'star', undefined],
  ['a digit', '5', undefined],
  ['blanks', '  ', undefined],
  ['no text', 5, undefined],
])('%s', (_, value, stored) => expect(validateIconValue(value)).toBe(stored));

test('a configured icon is used instead of an icon file', () => {
  expect(resolveIcon('🔥', '/icon.svg')).toEqual({ type: 'emoji', value: '🔥' });
  // A value that is neither an emoji nor an address is passed over without an error, so the file
  // path is used.
  expect(resolveIcon('star', '/icon.svg')).toEqual({ type: 'file', value: '/icon.svg' });
  expect(resolveIcon('star', undefined)).toEqual({ type: 'none' });
});
