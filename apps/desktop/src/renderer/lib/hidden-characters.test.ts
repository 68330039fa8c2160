/*
 * Checks both treatments of hidden characters: marking them for display and removing them.
 */
import { expect, test } from 'vitest';
import { markOf, splitAtHidden, withoutHidden } from './hidden-characters.ts';

test('invisible characters are shown as marks', () => {
  // Neighbouring hidden characters have an empty string between them, so odd indexes still hold
  // only hidden ones.
  const parts = splitAtHidden('ls\t日本語\n\u202Ea\u200B\r\u001B\u{E0041}\u3164');
  expect(parts.map((part, index) => (index % 2 ? `<${markOf(part)}>` : part)).join('')).toBe(
    'ls\t日本語\n<U+202E>a<U+200B><U+000D><U+001B><U+E0041><U+3164>',
  );
});

// An `undefined` expectation means the text stays unchanged, through the default of `visible`.
test.each([
  ['Tidy\u{E0041}\u{E0042} up\u200B\r\n\u202Enow\u{E0101}\uFE0F', 'Tidy up\nnow'],
  ['葛\u{E0100}城 👩🏽\u200D💻 ❤\uFE0F 1\uFE0F\u20E3', undefined],
  ['❤\uFE0F\uFE0F\u200D\u200D葛\u{E0100}\u{E0101}', '❤\uFE0F葛\u{E0100}'],
])('%j loses what is not seen, and keeps the forms of its characters', (text, visible = text) =>
  expect(withoutHidden(text)).toBe(visible),
);
