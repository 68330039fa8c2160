import { expect, test } from 'vitest';
import { type History, pushEntry, step } from './history.ts';

/**
 * Reads a history from a text such as "abC". Each letter is a view. The capital letter is the current one, and "x" is a
 * view that no longer exists.
 */
const read = (text: string): History => ({ entries: [...text.toLowerCase()], position: text.search(/[A-Z]/) });
const isThere = (route: string) => route !== 'x';

test.each([
  ['abC', -1, 'aBc'],
  ['axC', -1, 'Ac'],
  ['xxCd', -1, 'Cd'],
  ['baxA', -1, 'Ba'],
  ['Axbc', 1, 'aBc'],
  ['aBx', 1, 'aB'],
] as const)('from %s by %i to %s', (from, direction, to) => {
  expect(step(read(from), direction, isThere)).toEqual(read(to));
});

test('a new view removes the entries after the current one, but showing the same view again does not', () => {
  expect(pushEntry(read('aBc'), 'a')).toEqual(read('abA'));
  expect(pushEntry(read('aBc'), 'b')).toEqual(read('aBc'));
});
