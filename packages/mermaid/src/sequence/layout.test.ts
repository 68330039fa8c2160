/*
 * Runs diagram source through the parser and the layout and compares the resulting coordinates.
 * The expected numbers follow from the fixed row distances, so a change to a layout constant
 * changes them too.
 */
import { expect, test } from 'vitest';
import { parseMermaid } from '../parse.ts';
import { layoutSequenceDiagram } from './layout.ts';

function layOut(...lines: string[]) {
  const diagram = parseMermaid(['sequenceDiagram', ...lines].join('\n'));
  if (diagram.kind !== 'sequence') throw new Error('No sequence diagram');
  return layoutSequenceDiagram(diagram);
}

test('rows keep their usual distances where nothing is in the way', () => {
  const { messages, blocks, activations, height } = layOut('a->>+b: x', 'b->>b: y', 'loop', 'b->>-a: z', 'end');
  // The lifelines start at 70 and the first message is 20 lower. The self message moves the
  // position on by 70 to 200, so the block starts at 188, and its tab of 18 plus 22 leads to 228.
  expect(messages.map(({ points }) => points[0])).toEqual([
    { x: 70, y: 90 },
    { x: 210, y: 130 },
    { x: 210, y: 228 },
  ]);
  expect(blocks[0]?.box).toEqual({ x: 20, y: 188, width: 240, height: 60 });
  expect(activations[0]?.box).toEqual({ x: 205, y: 90, width: 10, height: 138 });
  expect(height).toBe(298);
});

// In the second case the inner bar comes from an "activate" line and is not drawn, so exactly one
// bar is expected.
test.each([
  ['a->>+b: x', 'b->>a: y', 'deactivate b'],
  ['a->>+b: x', 'activate b', 'deactivate b', 'b->>-a: y'],
])('an activation bar ends where the diagram says (%#)', (...lines) => {
  expect(layOut(...lines, 'a->>b: later').activations).toMatchObject([{ box: { y: 90, height: 40 } }]);
});

test('notes cover neither each other nor a message, and a long label moves its actors apart', () => {
  const { notes, messages } = layOut(
    'Note over a: one<br>two',
    'Note over a: three',
    `a->>b: ${'長'.repeat(30)}<br>x`,
    'Note over a,b: four',
  );
  const [first, second, third] = notes.map(({ box }) => ({ top: box.y, bottom: box.y + box.height }));
  const [from, to] = messages[0]?.points ?? [];
  const downwards = [first?.bottom, second?.top, second?.bottom, (from?.y ?? 0) - 30, from?.y, third?.top].map(Number);
  expect(downwards).toEqual(downwards.toSorted((a, b) => a - b));
  expect((to?.x ?? 0) - (from?.x ?? 0)).toBeGreaterThan(30 * 11);
});
