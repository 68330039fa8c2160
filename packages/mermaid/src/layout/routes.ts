import type { Point } from './geometry.ts';

/** A step aside of this much or less looks like a flaw, not like a bend. */
const JOG = 3;

/** Makes a route of whole pixels, of upright and level steps only, and without bends that it does not need. */
export function orthogonalizePoints(route: Point[]): Point[] {
  let points = corners(route.map(rounded).flatMap((point, index, all) => squareOff(all[index - 1] ?? point, point)));
  for (let index = 1; index + 2 < points.length; index++) {
    const [a, b, c, d] = points.slice(index - 1, index + 3);
    if (!a || !b || !c || !d || distance(b, c) > JOG) continue;
    // The run after the jog comes over to the one before it, unless it alone ends on a box.
    const [kept, moved] = index + 3 === points.length && index > 1 ? [c, [a, b]] : [b, [c, d]];
    const axis = b.x === c.x ? 'y' : 'x';
    points = corners(points.map((point) => (moved.includes(point) ? { ...point, [axis]: kept[axis] } : point)));
    index = 0;
  }
  return points;
}

export function rounded({ x, y }: Point): Point {
  // Two sums for the same half pixel may differ in their last digit, and must not be rounded apart.
  return { x: Math.round(x + 0.001), y: Math.round(y + 0.001) };
}

function distance(a: Point, b: Point): number {
  return Math.abs(a.x - b.x) + Math.abs(a.y - b.y);
}

/** The points after `from` by which a step gets to `to` without slanting. */
function squareOff(from: Point, to: Point): Point[] {
  if (from.x === to.x || from.y === to.y) return [to];
  const { x, y } = rounded({ x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 });
  const isLying = Math.abs(to.x - from.x) > Math.abs(to.y - from.y);
  return [...[from, to].map((end) => (isLying ? { x, y: end.y } : { x: end.x, y })), to];
}

function corners(points: Point[]): Point[] {
  const kept: Point[] = [];
  for (const point of points) {
    const isInLine = (axis: 'x' | 'y') => kept.slice(-2).every((other) => other[axis] === point[axis]);
    if (kept.length > 1 && (isInLine('x') || isInLine('y'))) kept.pop();
    const last = kept.at(-1);
    if (!last || distance(last, point) > 0) kept.push(point);
  }
  return kept;
}
