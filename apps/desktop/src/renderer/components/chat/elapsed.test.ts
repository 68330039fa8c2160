/*
 * Checks both formats with the same seconds, around the change to minutes and from a full hour on.
 */
import { expect, test } from 'vitest';
import { formatElapsed, formatTaskElapsed } from './elapsed.ts';

test.each([
  [59, '59s', '59s'],
  [60, '1:00', '1m'],
  [154, '2:34', '2m 34s'],
  [3600, '60:00', '1h'],
  [3725, '62:05', '1h 2m'],
])('%i seconds', (seconds, ofTurn, ofTask) => {
  expect([formatElapsed(seconds), formatTaskElapsed(seconds)]).toEqual([ofTurn, ofTask]);
});
