/*
 * Checks the layout in three ways: generated flowcharts must keep geometric rules, hand-written
 * routes must lose their small steps, and rendered SVG text must show a parent centred over its
 * children. The generated text passes through `parseMermaid`, `flowchartRequest` and
 * `layoutGraph`, so a fault can come from any of them. All random choices for a seed come from one
 * running number, so an added or moved draw changes the choices after it.
 */
import { expect, test } from 'vitest';
import { flowchartRequest } from '../flowchart/renderer.ts';
import { renderMermaidSvg } from '../index.ts';
import { parseMermaid } from '../parse.ts';
import type { Box, Point } from './geometry.ts';
import { layoutGraph } from './layout.ts';
import { orthogonalizePoints, runsOf } from './routes.ts';

const DIRECTIONS = ['TD', 'LR', 'BT', 'RL'];

/**
 * Creates a flowchart with nested groups, long titles and all kinds of links. The same seed gives the same flowchart.
 */
function randomFlowchart(seed: number): string {
  // Each product stays below 2^53, so the remainder is exact. A seed of 0 would make every draw 0.
  let state = seed * 7919;
  const below = (limit: number) => (state = (state * 48271) % 2147483647) % limit;
  const lines = [`graph ${DIRECTIONS[below(4)]}`];
  const ends: string[] = [];
  const fill = (depth: number) => {
    for (let count = below(3) + (depth ? 0 : 2); count >= 0; count--) {
      const id = `sign_in_${lines.length}`;
      const isGroup = depth < 3 && below(3) === 0;
      // `buildLayoutGraph` lays groups out separately if a link ends at a group or if directions
      // differ. Seeds divisible by 3 allow the first case and even seeds the second, while seeds
      // such as 1 and 5 have neither.
      if (!isGroup || seed % 3 === 0) ends.push(id);
      lines.push(isGroup ? `subgraph ${id} [${'題名'.repeat(1 + below(12))}]` : id);
      if (!isGroup) continue;
      if (seed % 2 === 0 && below(2)) lines.push(`direction ${DIRECTIONS[below(4)]}`);
      if (below(8)) fill(depth + 1);
      lines.push('end');
    }
  };
  fill(0);
  // Keeps the list from being empty when the text has only groups, since `end` needs something to
  // pick.
  ends.push('last');
  const end = () => ends[below(ends.length)];
  return [...lines, ...ends.map(() => `${end()} -->${below(3) ? '' : '|label|'} ${end()}`)].join('\n');
}

/** The distance to the border of the box. It is positive inside the box. */
const depthIn = ({ x, y, width, height }: Box, point: Point) =>
  Math.min(point.x - x, x + width - point.x, point.y - y, y + height - point.y);
const holds = (outer: Box, box: Box) =>
  depthIn(outer, box) >= 0 && depthIn(outer, { x: box.x + box.width, y: box.y + box.height }) >= 0;

test.each(Array.from({ length: 48 }, (_, index) => index + 1))(
  'nested groups hold their members and titles, and each link joins its own boxes (%i)',
  (seed) => {
    const text = randomFlowchart(seed);
    const graph = parseMermaid(text);
    if (graph.kind !== 'flowchart') throw new Error('No flowchart');
    const request = flowchartRequest(graph);
    const { boxOf, links, size } = layoutGraph(request);
    const picture = { x: 0, y: 0, ...size };

    const faults: string[] = [];
    for (const item of [...graph.nodes, ...graph.subgraphs]) {
      if (!holds(item.parent ? boxOf(item.parent) : picture, boxOf(item))) faults.push(`${item.id} is outside`);
      if (boxOf(item).width < (request.groups?.get(item)?.width ?? 0)) faults.push(`${item.id} is narrow`);
    }
    for (const { source, target, points, label, labelCenter } of links) {
      const name = `${source.id} to ${target.id}`;
      const misses = (box: Box, point?: Point) => !point || Math.abs(depthIn(box, point)) > 1;
      // The caller passes `points.slice(1)`, so `index` is the place of the previous point in
      // `points`.
      const isSlanted = (point: Point, index: number) => point.x !== points[index]?.x && point.y !== points[index]?.y;
      if (misses(boxOf(source), points[0]) || misses(boxOf(target), points.at(-1))) faults.push(`${name} misses`);
      if (points.length < 2 || points.slice(1).some(isSlanted)) faults.push(`${name} is crooked`);
      if (points.some((point) => depthIn(picture, point) < 0)) faults.push(`${name} leaves the picture`);
      if (label && (!labelCenter || depthIn(picture, labelCenter) < 30)) faults.push(`${name} has lost its label`);
    }
    // The text is on both sides so that a failure also prints the flowchart.
    expect({ text, faults }).toEqual({ text, faults: [] });
  },
);

const route = (...numbers: [number, number][]) => numbers.map(([x, y]) => ({ x, y }));

test('a sideways step of one pixel is removed from a route, and a real bend stays', () => {
  expect(orthogonalizePoints(route([10, 0], [10, 20], [10.6, 20], [10.6, 50], [40, 50], [40, 70]))).toEqual(
    route([10, 0], [10, 50], [40, 50], [40, 70]),
  );
});

// The step is 7 pixels wide. The lower part moves first, from 17 to 10, and `upper` ends above it.
// With `lower` at 8, that move would use 7 of the 9 pixels between them, more than a third, so the
// upper part moves to 17 instead. `upper` at 20 blocks that move in the same way, so with both
// links the step stays.
test('a small step is removed by moving the part of the route that touches no other link, or else it stays', () => {
  const jog = route([10, 0], [10, 20], [17, 20], [17, 50]);
  const [upper, lower] = [route([20, 0], [20, 15]), route([8, 30], [8, 50])];
  const beside = (...links: Point[][]) => orthogonalizePoints(jog, links.flatMap(runsOf));
  expect([beside(upper), beside(lower), beside(upper, lower)]).toEqual([
    route([10, 0], [10, 50]),
    route([17, 0], [17, 50]),
    jog,
  ]);
});

// In the second case `d` is linked to both `b` and `c`, so the diagram is not a tree.
test.each([
  ['a flowchart', 'graph TD\nboss --> a & b & c'],
  ['class inheritance with a second link', 'classDiagram\nboss <|-- a\nboss <|-- b\nboss <|-- c\nb --> d\nc --> d'],
])('a parent stands over the middle of its children: %s', (_, text) => {
  const middleOf = (id: string) => {
    const [, x = NaN, width = NaN] = (
      new RegExp(`data-id="${id}".*?x="(\\d+)".*?width="(\\d+)"`).exec(renderMermaidSvg(text)) ?? []
    ).map(Number);
    return x + width / 2;
  };
  expect(middleOf('boss')).toBe((middleOf('a') + middleOf('c')) / 2);
});
