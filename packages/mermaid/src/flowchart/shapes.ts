import type { Box, Point, Size } from '../layout/geometry.ts';
import { element, type Markup, pointList } from '../svg/element.ts';

interface Shape {
  /** The brackets before and after the label. */
  written?: [open: string, close: string];
  /** Returns the size of the shape. `plain` is the size of a rectangle with the same label. */
  size?: (plain: Size) => Size;
  draw: (box: Box) => Markup[];
  contains: (box: Box, point: Point) => boolean;
}

const CAP = 7;

/** The parser tries the shapes in this order, so "((" must come before "(". */
const TABLE = {
  doublecircle: {
    written: ['(((', ')))'],
    size: (plain) => square(diameter(plain) + 12),
    ...round((box) => [circle(box, 0), circle(box, 5)]),
  },
  stadium: { written: ['([', '])'], ...roundedBox((box) => box.height / 2) },
  circle: { written: ['((', '))'], size: (plain) => square(diameter(plain)), ...round((box) => [circle(box, 0)]) },
  subroutine: {
    written: ['[[', ']]'],
    contains: () => true,
    draw: (box) => [element('rect', { ...box }), ...uprights(box, 8, 0)],
  },
  cylinder: {
    written: ['[(', ')]'],
    size: grow(0, 2 * CAP + 8),
    contains: (box, point) => isInRoundedBox(box, point, box.width / 2, CAP),
    draw: (box) => {
      const { x, y, width, height } = box;
      const cap = (cy: number) => element('ellipse', { cx: x + width / 2, cy, rx: width / 2, ry: CAP });
      const body = element('rect', { x, y: y + CAP, width, height: height - 2 * CAP, stroke: 'none' });
      return [cap(y + height - CAP), body, ...uprights(box, 0, CAP), cap(y + CAP)];
    },
  },
  trapezoid: {
    written: ['[/', '\\]'],
    size: trapezoidSize,
    ...polygon((w, h) => [0.15 * w, 0, 0.85 * w, 0, w, h, 0, h]),
  },
  'trapezoid-alt': {
    written: ['[\\', '/]'],
    size: trapezoidSize,
    ...polygon((w, h) => [0, 0, w, 0, 0.85 * w, h, 0.15 * w, h]),
  },
  asymmetric: { written: ['>', ']'], size: grow(12, 0), ...polygon((w, h) => [12, 0, w, 0, w, h, 12, h, 0, h / 2]) },
  hexagon: {
    written: ['{{', '}}'],
    size: grow(20, 0),
    ...polygon((w, h) => [h / 4, 0, w - h / 4, 0, w, h / 2, w - h / 4, h, h / 4, h, 0, h / 2]),
  },
  rectangle: { written: ['[', ']'], ...roundedBox(() => 0) },
  rounded: { written: ['(', ')'], ...roundedBox(() => 6) },
  diamond: {
    written: ['{', '}'],
    // The corners of the label must be inside the diamond. So the diamond is as wide and as high as the label's width
    // and height together. `width` and `height` contain 60 pixels of padding, of which a diamond needs only 12.
    size: ({ width, height }) => square(Math.max(width + 24, height + 24, width + height - 48)),
    ...polygon((w, h) => [w / 2, 0, w, h / 2, w / 2, h, 0, h / 2]),
  },
  'state-start': { size: () => square(24), ...round((box) => [dot(box, 0)]) },
  'state-end': {
    size: () => square(24),
    ...round((box) => [circle(box, 0, { fill: 'none', stroke: 'var(--_text)', 'stroke-width': 1.5 }), dot(box, 4)]),
  },
} satisfies Record<string, Shape>;

export type NodeShape = keyof typeof TABLE;
export const SHAPES: Record<NodeShape, Shape> = TABLE;

export const WRITTEN_SHAPES = (Object.keys(SHAPES) as NodeShape[]).flatMap((shape) => {
  const { written } = SHAPES[shape];
  return written ? [{ shape, open: written[0], close: written[1] }] : [];
});

type Outline = Pick<Shape, 'draw' | 'contains'>;

function square(side: number): Size {
  return { width: side, height: side };
}

function diameter({ width, height }: Size): number {
  return Math.ceil(Math.hypot(width, height)) + 8;
}

function grow(wider: number, higher: number) {
  return ({ width, height }: Size) => ({ width: width + wider, height: height + higher });
}

/**
 * The size of a trapezoid that is wide enough for its label. The label must fit into the short side, which has 70 % of
 * the width.
 */
function trapezoidSize({ width, height }: Size): Size {
  return { width: Math.max(width + 20, (width - 40) / 0.7), height };
}

function roundedBox(radius: (box: Box) => number): Outline {
  return {
    draw: (box) => [element('rect', { ...box, rx: radius(box) })],
    contains: (box, point) => radius(box) === 0 || isInRoundedBox(box, point, radius(box), radius(box)),
  };
}

function round(draw: Shape['draw']): Outline {
  return { draw, contains: (box, point) => isInRoundedBox(box, point, box.width / 2, box.height / 2) };
}

/** Creates a convex polygon from the x and y of its corners, in clockwise order. */
function polygon(coordinates: (width: number, height: number) => number[]): Outline {
  const corners = (box: Box) =>
    coordinates(box.width, box.height).flatMap((x, index, all) =>
      index % 2 ? [] : [{ x: box.x + x, y: box.y + (all[index + 1] ?? 0) }],
    );
  return {
    draw: (box) => [element('polygon', { points: pointList(corners(box)) })],
    contains: (box, { x, y }) =>
      corners(box).every((to, index, all) => {
        const from = all.at(index - 1) ?? to;
        return (to.x - from.x) * (y - from.y) >= (to.y - from.y) * (x - from.x);
      }),
  };
}

function isInRoundedBox({ x, y, width, height }: Box, point: Point, rx: number, ry: number): boolean {
  const intoCorner = (offset: number, side: number, radius: number) =>
    Math.max(0, Math.abs(offset - side / 2) - (side / 2 - radius)) / radius;
  return Math.hypot(intoCorner(point.x - x, width, rx), intoCorner(point.y - y, height, ry)) <= 1;
}

function circle({ x, y, width, height }: Box, inset: number, look = {}): Markup {
  return element('circle', { cx: x + width / 2, cy: y + height / 2, r: width / 2 - inset, ...look });
}

function dot(box: Box, inset: number): Markup {
  return circle(box, inset, { fill: 'var(--_text)', stroke: 'none' });
}

function uprights({ x, y, width, height }: Box, insetX: number, insetY: number): Markup[] {
  return [x + insetX, x + width - insetX].map((at) =>
    element('line', { x1: at, y1: y + insetY, x2: at, y2: y + height - insetY }),
  );
}
