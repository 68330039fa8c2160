/*
 * Checks the margins that squeeze badges into a row, and the mask that fades a covered badge.
 */
import { expect, test } from 'vitest';
import { fadeMask, stackMargins } from './use-dynamic-stack.ts';

// At 250, 226 remain after the reserved 24: the widths add up to 240, less 14 of overlap. At 150,
// the first two badges keep 20 each.
test.each([
  ['room for all', 300, [0, 8, 8]],
  ['an even squeeze', 250, [0, -7, -7]],
  ['on the way to equal strips', 224, [0, -23.33, -16.67]],
  ['the narrowest strips', 150, [0, -60, -40]],
])('%s', (_, rowWidth, margins) => {
  const options = { gap: 8, minVisible: 20, reservedStart: 24 };
  expect(stackMargins([80, 60, 100], rowWidth, options)).toEqual(margins.map((margin) => expect.closeTo(margin)));
  expect(stackMargins([500], rowWidth, options)).toEqual([0]);
});

test('a badge fades only if the next one is close, and the fade ends where it is covered', () => {
  expect(fadeMask(80, 4)).toBe('none');
  expect(fadeMask(80, -60)).toContain('calc(100% - 68px), rgb(0 0 0 / 0.340) calc(100% - 36px)');
});
