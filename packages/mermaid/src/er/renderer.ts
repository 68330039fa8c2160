/*
 * Draws an entity relationship diagram from left to right. Each entity is measured first, the
 * layout then returns boxes and routes, and the entities, lines and labels are drawn from these in
 * that order. The measuring and the drawing share the header height, the row height and the badge
 * width, so they must change together.
 */
import { type Box, evenUp, type Size } from '../layout/geometry.ts';
import { layoutGraph, type Route } from '../layout/layout.ts';
import { element, type Markup } from '../svg/element.ts';
import type { Drawing } from '../svg/frame.ts';
import { atEnd, bandedBox, connector, DASHED, renderMultilineTextWithBackground, labelSize } from '../svg/parts.ts';
import { MONO, plainText } from '../svg/text.ts';
import { estimateMonoTextWidth, FONTS, measureTextWidth } from '../text/metrics.ts';
import type { ErAttribute, ErCardinality, ErDiagram, ErEntity, ErRelationship } from './parser.ts';

const HEADER_HEIGHT = 34;
const ROW_HEIGHT = 22;
const PAD_X = 14;
/** A link that ends at the side of an entity needs this much of the side's height for its marker. */
const MARK_ROOM = 18;

const STROKE = { stroke: 'var(--_line)', 'stroke-width': 1.25 };
const strokes = (d: string) => element('path', { d, fill: 'none', ...STROKE });
/**
 * The fill hides the line of the relationship behind the ring.
 */
const ring = (cx: number) => element('circle', { cx, r: 4, fill: 'var(--bg)', ...STROKE });
const BARS = strokes('M-4 -6v12M-8 -6v12');
/**
 * The three toes spread at x = -4, next to the entity, and meet at x = -16.
 */
const FOOT = strokes('M-4 -7L-16 0L-4 7M-16 0H-4');
/**
 * A ring has radius 4 and sits directly behind the other mark: at -12 it touches the bar at -8,
 * and at -20 it touches the point of the foot at -16. A new mark must leave the same room.
 */
const MARKS: Record<ErCardinality, Markup[]> = {
  one: [BARS],
  'zero-one': [BARS, ring(-12)],
  many: [FOOT],
  'zero-many': [FOOT, ring(-20)],
};

export function drawErDiagram({ entities, relationships }: ErDiagram): Drawing {
  const layout = layoutGraph({
    direction: 'LR',
    spacing: { padding: 40, nodeSpacing: 70, layerSpacing: 90 },
    endRoom: 32,
    boxes: new Map(entities.map((entity) => [entity, entitySize(entity, relationships)])),
    links: relationships.map((relationship) => ({ ...relationship, labelSize: labelSize(relationship.label) })),
  });
  return {
    ...layout.size,
    content: [
      ...entities.map((entity) => drawEntity(entity, layout.boxOf(entity))),
      ...layout.links.map(drawRelationship),
      ...layout.links.map((link) => renderMultilineTextWithBackground(link.label, link.labelCenter)),
    ],
  };
}

/**
 * A width of 0 means that there are no keys, and `drawAttribute` relies on this to leave out the
 * badge.
 */
const badgeWidth = ({ keys }: ErAttribute) => (keys.length ? evenUp(measureTextWidth(keys.join(), FONTS.key) + 8) : 0);

function entitySize(entity: ErEntity, relationships: ErRelationship[]): Size {
  // The two spaces keep a gap between the type and the name, which are drawn at opposite sides of
  // the row.
  const rows = entity.attributes.map(
    (attribute) => badgeWidth(attribute) + estimateMonoTextWidth(`${attribute.type}  ${attribute.name}`, FONTS.member),
  );
  // Links leave on one side and arrive on the other, so the busier side decides. A link from an
  // entity to itself counts on both.
  const linksOnASide = Math.max(
    relationships.filter(({ source }) => source === entity).length,
    relationships.filter(({ target }) => target === entity).length,
  );
  // An entity without attributes still gets one row, for its placeholder text. With one attribute
  // and four links on a side, the height is the larger of 34 + 22 = 56 and 5 * 18 = 90.
  return {
    width: Math.max(140, Math.max(measureTextWidth(entity.id, FONTS.boxName), ...rows) + 2 * PAD_X),
    height: Math.max(HEADER_HEIGHT + Math.max(rows.length, 1) * ROW_HEIGHT, (linksOnASide + 1) * MARK_ROOM),
  };
}

function drawEntity({ id, attributes }: ErEntity, box: Box): Markup {
  const x = box.x + box.width / 2;
  // For a box at y = 100, the first row has its middle at 100 + 34 + 11 = 145 and the second at
  // 167.
  const rowMiddle = (row: number) => box.y + HEADER_HEIGHT + (row + 0.5) * ROW_HEIGHT;
  const faint = { fill: 'var(--_text-faint)', 'font-style': 'italic' };
  return element(
    'g',
    { class: 'entity', 'data-id': id, 'data-label': id },
    ...bandedBox(box, HEADER_HEIGHT, 'var(--_node-fill)'),
    plainText({ x, y: box.y + HEADER_HEIGHT / 2 }, FONTS.boxName, { fill: 'var(--_text)' }, id),
    ...attributes.map((attribute, row) => drawAttribute(attribute, box, rowMiddle(row))),
    attributes.length === 0 && plainText({ x, y: rowMiddle(0) }, FONTS.member, faint, '(no attributes)'),
  );
}

function drawAttribute(attribute: ErAttribute, { x, width }: Box, y: number): Markup {
  const { type, name, keys, comment } = attribute;
  // The type moves to the right of the badge: with a badge of 20 it starts at x + 8 + 26 = x + 34,
  // without one at x + 8. The comment takes no space in the row, because it is put in a `title`
  // element.
  const badge = badgeWidth(attribute);
  const secondary = { fill: 'var(--_text-sec)' };
  return element(
    'g',
    {},
    comment && element('title', {}, comment),
    badge > 0 && element('rect', { x: x + 6, y: y - 7, width: badge, height: 14, rx: 2, fill: 'var(--_key-badge)' }),
    badge > 0 && plainText({ x: x + 6 + badge / 2, y }, FONTS.key, secondary, keys.join()),
    plainText({ x: x + 8 + (badge && badge + 6), y }, FONTS.member, { ...MONO, fill: 'var(--_text-muted)' }, type),
    plainText({ x: x + width - 8, y }, FONTS.member, { ...MONO, ...secondary, 'text-anchor': 'end' }, name),
  );
}

/**
 * The route runs from source to target, so it is reversed to put the first cardinality at the
 * source. The markers come after the line, because the rings have to cover it.
 */
function drawRelationship({ points, ...relationship }: ErRelationship & Route): Markup {
  const { source, target, cardinality1, cardinality2, identifying, label } = relationship;
  return element(
    'g',
    {
      class: 'er-relationship',
      'data-entity1': source.id,
      'data-entity2': target.id,
      'data-cardinality1': cardinality1,
      'data-cardinality2': cardinality2,
      'data-identifying': identifying,
      'data-label': label || undefined,
    },
    connector(points, { 'stroke-dasharray': identifying ? undefined : DASHED }),
    atEnd(points.toReversed(), ...MARKS[cardinality1]),
    atEnd(points, ...MARKS[cardinality2]),
  );
}
