/*
 * Checks where `placeBeside` puts a new window, given the window in front, the wanted size and two
 * displays side by side.
 */
import { expect, test } from 'vitest';
import { placeBeside } from './place-beside.ts';

const place = (left: number, top: number, width: number, height: number) => ({ left, top, width, height });
/**
 * Starts at 26, not 0, so a mix-up of positions on the display and on the desktop shows. Its
 * bottom edge is 26 + 974 = 1000.
 */
const screen = place(0, 26, 1600, 974);
const beside = place(1600, 0, 1280, 1024);
const usual = { width: 1000, height: 700 };

// In the third case, 600 + 30 + 1000 = 1630 exceeds the right edge at 1600, and 290 + 30 + 700 =
// 1020 exceeds the bottom at 1000. Both sides therefore begin again, at 0 and 26.
test.each([
  ['below and beside the window in front', place(10, 56, 1000, 700), usual, place(40, 86, 1000, 700)],
  ['again from the top, when the bottom is reached', place(200, 290, 1000, 700), usual, place(230, 26, 1000, 700)],
  ['again from the corner, when both edges are reached', place(600, 290, 1000, 700), usual, place(0, 26, 1000, 700)],
  ['over a maximised window', place(0, 26, 1600, 974), usual, place(30, 56, 1000, 700)],
  ['smaller, when it would fill the screen', place(0, 26, 1600, 974), screen, place(30, 56, 1570, 944)],
  ['over the whole screen, when it is larger', place(30, 56, 1570, 944), { width: 1700, height: 1200 }, screen],
  ['on the display of the window in front', place(1700, 100, 1000, 700), usual, place(1730, 130, 1000, 700)],
  ['back within the screen', place(-300, -10, 1000, 700), usual, place(30, 56, 1000, 700)],
])('a new window opens %s', (_, front, size, expected) => {
  expect(placeBeside(front, size, [screen, beside])).toEqual(expected);
});
