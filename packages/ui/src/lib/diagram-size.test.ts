import { expect, test } from 'vitest';
import { fitDiagram } from './diagram-size.ts';

// In the fourth row, 700 × 600 is only 100 too wide, so it shrinks to the column; 1000 × 800
// exceeds it by 400 and keeps its size.
test.each([
  [400, 200, 400, 200, true],
  [400, 100, 400, 100, false],
  [700, 300, 600, 257, false],
  [700, 600, 600, 514, false],
  [1000, 800, 1000, 800, false],
  [3000, 300, 2800, 280, false],
])('in a column of 600, %i × %i is shown as %i × %i', (width, height, shownWidth, shownHeight, isCentered) => {
  expect(fitDiagram({ width, height }, 600)).toEqual({ width: shownWidth, height: shownHeight, isCentered });
});
