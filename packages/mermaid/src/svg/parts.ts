import { type Box, evenSize, type Point, type Size } from '../layout/geometry.ts';
import { FONTS, measureMultilineText } from '../text/metrics.ts';
import { type Attributes, type Child, element, type Markup, pointList } from './element.ts';
import { renderMultilineText } from './text.ts';

export const DASHED = '6 4';

export function connector(points: Point[], attributes: Attributes): Markup {
  return element('polyline', { points: pointList(points), fill: 'none', stroke: 'var(--_line)', ...attributes });
}

/**
 * Draws markers at the last point of a route and turns them in the direction of the route. Each marker is designed for
 * a route that comes from the left and ends at 0,0.
 */
export function atEnd(points: Point[], ...marks: Child[]): Child {
  const [before, end] = points.slice(-2);
  if (!before || !end) return undefined;
  const angle = Math.round((Math.atan2(end.y - before.y, end.x - before.x) * 180) / Math.PI);
  return element('g', { class: 'line-end', transform: `translate(${pointList([end])}) rotate(${angle})` }, ...marks);
}

export function solidHead(scale = 1): Markup {
  return element('polygon', {
    points: '-8,-2.5 0,0 -8,2.5',
    transform: scale === 1 ? undefined : `scale(${(1 + scale) / 2})`,
    fill: 'var(--_arrow)',
    stroke: 'var(--_arrow)',
    'stroke-width': 0.75,
    'stroke-linejoin': 'round',
  });
}

export function openHead(width: number): Markup {
  return element('polyline', {
    points: '-8,-3 0,0 -8,3',
    fill: 'none',
    stroke: 'var(--_arrow)',
    'stroke-width': width,
  });
}

/** Draws the box of a group, a class or an entity, with a band for its title. */
export function bandedBox(box: Box, bandHeight: number, fill: string): Markup[] {
  const stroke = 'var(--_node-stroke)';
  return [
    element('rect', { ...box, fill, stroke }),
    element('rect', { ...box, height: bandHeight, fill: 'var(--_group-hdr)', stroke }),
  ];
}

/** The size of the background that `renderMultilineTextWithBackground` draws. */
export function labelSize(text: string): Size | undefined {
  const { width, height } = measureMultilineText(text, FONTS.edgeLabel);
  return text ? evenSize({ width: width + 16, height: height + 8 }) : undefined;
}

export function renderMultilineTextWithBackground(text: string, center: Point | undefined): Child {
  const size = labelSize(text);
  if (!size || !center) return undefined;
  const corner = { x: center.x - size.width / 2, y: center.y - size.height / 2 };
  return element(
    'g',
    { class: 'edge-label', 'data-label': text },
    element('rect', { ...corner, ...size, rx: 2, fill: 'var(--bg)', stroke: 'var(--_inner-stroke)' }),
    renderMultilineText(text, center, FONTS.edgeLabel, { fill: 'var(--_text-sec)' }),
  );
}
