export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

export type Box = Point & Size;

export type Direction = 'TD' | 'BT' | 'LR' | 'RL';

export function centerOf({ x, y, width, height }: Box): Point {
  return { x: x + width / 2, y: y + height / 2 };
}

/**
 * Rounds a side up to an even length. Then the edges and the middle of a box are on whole pixels, where thin lines are
 * sharp.
 */
export function evenUp(length: number): number {
  return Math.ceil(length / 2) * 2;
}

export function evenSize({ width, height }: Size): Size {
  return { width: evenUp(width), height: evenUp(height) };
}
