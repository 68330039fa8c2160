import type { Point } from './geometry.ts';

/** A sideways step of up to this many pixels looks like a mistake, so it is removed. */
const JOG = 10;

/** A straight part of a route, or a box from corner to corner. */
export type Span = [from: Point, to: Point];

/**
 * Rounds a route to whole pixels, makes all its parts horizontal or vertical, and removes small sideways steps.
 * Removing a step can move the route closer to another box or link, but by no more than a third of the distance,
 * because the other link can move closer too.
 */
export function orthogonalizePoints(route: Point[], around: Span[] = []): Point[] {
  let points = corners(route.map(rounded).flatMap((point, index, all) => squareOff(all[index - 1] ?? point, point)));
  for (let index = 1; index + 2 < points.length; index++) {
    const [a, b, c, d] = points.slice(index - 1, index + 3);
    if (!a || !b || !c || !d || distance(b, c) > JOG) continue;
    const axis = b.x === c.x ? 'y' : 'x';
    const ways: { run: Span; to: number }[] = [
      { run: [c, d], to: b[axis] },
      { run: [a, b], to: c[axis] },
    ];
    // A sideways step disappears if the part of the route before it or after it moves. First tries to move the part
    // that does not end at a box.
    if (index + 3 === points.length && index > 1) ways.reverse();
    const way = ways.find(({ run, to }) => around.every((span) => isClear(span, run, axis, to)));
    if (!way) continue;
    points = corners(points.map((point) => (way.run.includes(point) ? { ...point, [axis]: way.to } : point)));
    index = 0;
  }
  return points;
}

/**
 * Whether the part `run` of a route still has enough distance to `span` after it has moved sideways to the position
 * `to`.
 */
function isClear(span: Span, run: Span, axis: 'x' | 'y', to: number): boolean {
  const along = axis === 'x' ? 'y' : 'x';
  const [start, end] = ends(run, along);
  const [spanStart, spanEnd] = ends(span, along);
  const [from] = ends(run, axis);
  const isNear = (place: number) => (place - from) / (to - from) > 0 && (place - from) / (to - from) < 3;
  return spanEnd < start || spanStart > end || !ends(span, axis).some(isNear);
}

function ends([from, to]: Span, axis: 'x' | 'y'): [least: number, greatest: number] {
  return from[axis] < to[axis] ? [from[axis], to[axis]] : [to[axis], from[axis]];
}

export function runsOf(route: Point[]): Span[] {
  return route.slice(1).map((point, index) => [route[index] ?? point, point]);
}

export function nearestOnRoute(route: Point[], place: Point): Point {
  const within = (run: Span, axis: 'x' | 'y') => {
    const [least, greatest] = ends(run, axis);
    return Math.min(Math.max(place[axis], least), greatest);
  };
  const candidates = runsOf(route).map((run) => ({ x: within(run, 'x'), y: within(run, 'y') }));
  return candidates.toSorted((a, b) => distance(a, place) - distance(b, place))[0] ?? place;
}

export function rounded({ x, y }: Point): Point {
  // Two calculations of the same half pixel may differ in the last digit. The small addition makes both round up.
  return { x: Math.round(x + 0.001), y: Math.round(y + 0.001) };
}

function distance(a: Point, b: Point): number {
  return Math.abs(a.x - b.x) + Math.abs(a.y - b.y);
}

/**
 * Connects two points by horizontal and vertical lines instead of a slanted one. Returns the points of these lines
 * without `from`.
 */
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
