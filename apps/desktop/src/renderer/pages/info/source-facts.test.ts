import { expect, test } from 'vitest';
import { formatRelativeTime } from './source-facts.ts';

const NOW = 1e12;

test.each([
  [undefined, 'Never'],
  [0, 'Never'],
  [NOW + 5 * 86_400_000, 'Just now'],
  [NOW - 59_000, 'Just now'],
  [NOW - 59.9 * 60_000, '59 minutes ago'],
  [NOW - 61 * 60_000, '1 hour ago'],
  [NOW - 2 * 86_400_000, '2 days ago'],
])('a test at %s was %s', (time, text) => expect(formatRelativeTime(time, NOW)).toBe(text));
