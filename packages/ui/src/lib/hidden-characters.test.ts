/*
 * Checks both sides of the hidden-character rules: what gets marked or removed, and what must
 * survive because the script or emoji needs it. The texts use escapes, since the characters could
 * not be seen in the source.
 */
import { expect, test } from 'vitest';
import { markOf, splitAtHidden, withoutHidden } from './hidden-characters.ts';

test('invisible characters are shown as marks', () => {
  const parts = splitAtHidden('ls\t日本語\n\u202Ea\u200B\r\u001B\u{E0041}\u3164');
  expect(parts.map((part, index) => (index % 2 ? `<${markOf(part)}>` : part)).join('')).toBe(
    'ls\t日本語\n<U+202E>a<U+200B><U+000D><U+001B><U+E0041><U+3164>',
  );
});

// Context decides. After the heart, the first U+FE0F stays, but the second follows another
// selector and goes. The flag keeps six tag letters, and the seventh and eighth go.
test.each([
  ['Tidy\u{E0041}\u{E0042} up\u200B\r\n\u202Enow\u{E0101}\uFE0F a\u200Cb\u200F \uFFF9', 'Tidy up\nnow ab '],
  ['❤\uFE0F\uFE0F\u200D\u200D葛\u{E0100}\u{E0101}', '❤\uFE0F葛\u{E0100}'],
  [
    '🏴\u{E0067}\u{E0062}\u{E0073}\u{E0063}\u{E0074}\u{E0067}\u{E0062}\u{E0073}',
    '🏴\u{E0067}\u{E0062}\u{E0073}\u{E0063}\u{E0074}\u{E0067}',
  ],
])('%j loses what is not seen', (text, visible) => expect(withoutHidden(text)).toBe(visible));

test.each([
  ['Japanese and emoji', '葛\u{E0100}城 👩🏽\u200D💻 ❤\uFE0F ☎\uFE0E 1\uFE0F\u20E3'],
  ['the flag of Scotland', '🏴\u{E0067}\u{E0062}\u{E0073}\u{E0063}\u{E0074}\u{E007F}'],
  ['Persian', 'می\u200Cخواهم PDF\u200Cها ه\u200D'],
  ['Hindi and Bengali', 'क्\u200Dष क्\u200Cष র\u200D্য'],
  ['Arabic with the number of a verse', 'آية \u06DD12'],
])('the writing stays as it is, and without marks: %s', (_, text) => {
  expect(withoutHidden(text)).toBe(text);
  // A list of one item means that nothing was split off.
  expect(splitAtHidden(text)).toEqual([text]);
});
