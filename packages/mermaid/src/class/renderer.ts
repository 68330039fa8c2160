/*
 * Draws a class diagram in two passes: it first computes a size for each class, then draws the
 * classes and relationships at the places that the layout returns. The sizes and the drawing rest
 * on the same header height, row height, padding and member parts, so a change to one side must be
 * matched on the other. Classes serve as map keys by identity, so a relationship must point to the
 * same objects that are in the list of classes.
 */
import type { Box, Point, Size } from '../layout/geometry.ts';
import { layoutGraph, type Route } from '../layout/layout.ts';
import { type Child, element, type Markup } from '../svg/element.ts';
import type { Drawing } from '../svg/frame.ts';
import {
  atEnd,
  bandedBox,
  connector,
  DASHED,
  renderMultilineTextWithBackground,
  labelSize,
  openHead,
} from '../svg/parts.ts';
import { MONO, renderMultilineText, plainText } from '../svg/text.ts';
import { estimateMonoTextWidth, FONTS, measureMultilineText, measureTextWidth } from '../text/metrics.ts';
import type { ClassDiagram, ClassMember, ClassNode, ClassRelationship, RelationshipType } from './parser.ts';

const PAD_X = 8;
const ROW_HEIGHT = 20;

/**
 * Both shapes have their tip at the origin and extend 12 units towards negative x.
 */
const TRIANGLE = '-12,-5 0,0 -12,5';
const DIAMOND = '-6,-5 0,0 -6,5 -12,0';
const mark = (points: string, fill: string) =>
  element('polygon', { points, fill, stroke: 'var(--_arrow)', 'stroke-width': 1.25, 'stroke-linejoin': 'round' });
/**
 * The hollow shapes are filled with the background colour instead of being left unfilled, so the
 * line drawn before them does not show through.
 */
const MARKS: Record<RelationshipType, Markup> = {
  inheritance: mark(TRIANGLE, 'var(--bg)'),
  realization: mark(TRIANGLE, 'var(--bg)'),
  composition: mark(DIAMOND, 'var(--_arrow)'),
  aggregation: mark(DIAMOND, 'var(--bg)'),
  association: openHead(1.5),
  dependency: openHead(1.5),
};

export function drawClassDiagram({ classes, relationships }: ClassDiagram): Drawing {
  const layout = layoutGraph({
    direction: 'TD',
    spacing: { padding: 40, nodeSpacing: 40, layerSpacing: 60 },
    endRoom: 26,
    centersParents: true,
    boxes: new Map(classes.map((node) => [node, classSize(node, relationships)])),
    links: relationships.map((relationship) => ({ ...relationship, labelSize: labelSize(relationship.label) })),
  });
  // Later items are painted over earlier ones. The labels come in a pass of their own after all
  // the lines, so that no line crosses the text of a label.
  return {
    ...layout.size,
    content: [
      ...classes.map((node) => drawClass(node, layout.boxOf(node))),
      ...layout.links.map(drawRelationship),
      ...layout.links.map((link) => renderMultilineTextWithBackground(link.label, link.labelCenter)),
    ],
  };
}

/**
 * An annotation adds 16 for its own line above the name.
 */
const headerHeight = ({ annotation }: ClassNode) => (annotation ? 48 : 32);
const annotationText = ({ annotation }: ClassNode) => (annotation ? `<<${annotation}>>` : '');

/** The parts of a member with their colours. */
function memberParts({ visibility, name, type }: ClassMember): [text: string, fill: string][] {
  // A missing visibility or type gives empty texts, so the number of parts stays the same. `+name:
  // String` becomes "+ ", "name", ": " and "String".
  return [
    [visibility && `${visibility} `, 'var(--_text-faint)'],
    [name, 'var(--_text-sec)'],
    [type && ': ', 'var(--_text-faint)'],
    [type, 'var(--_text-muted)'],
  ];
}

/**
 * The width is the largest of the minimum, the widest text and the room for the links. With three
 * outgoing links whose widest cardinality measures 20, that room is (3 + 1) * (16 + 20) = 144,
 * which exceeds the minimum of 120.
 */
function classSize(node: ClassNode, relationships: ClassRelationship[]): Size {
  const texts = [
    measureTextWidth(node.label, FONTS.boxName),
    measureTextWidth(annotationText(node), FONTS.annotation),
    ...node.members.map((member) =>
      memberParts(member).reduce((sum, [text]) => sum + estimateMonoTextWidth(text, FONTS.member), 0),
    ),
  ];
  // The links at the top or bottom of a class are spread evenly. Each link needs space on its left for a cardinality
  // such as "1..*".
  const sides = [
    relationships.filter(({ source }) => source === node).map((link) => link.fromCardinality),
    relationships.filter(({ target }) => target === node).map((link) => link.toCardinality),
  ].map(
    (ends) =>
      (ends.length + 1) * (16 + Math.max(0, ...ends.map((end) => measureMultilineText(end, FONTS.edgeLabel).width))),
  );
  // The last 16 is the gap of 8 between attributes and methods plus 8 below the last row. An
  // annotated class with three members is 48 + 3 * 20 + 16 = 124 high.
  return {
    width: Math.max(120, Math.max(...texts) + 2 * PAD_X, ...sides),
    height: headerHeight(node) + node.members.length * ROW_HEIGHT + 16,
  };
}

function drawClass(node: ClassNode, box: Box): Markup {
  const { x, y, width } = box;
  const attributes = node.members.filter((member) => !member.isMethod);
  const methods = node.members.filter((member) => member.isMethod);
  const attributesTop = y + headerHeight(node);
  // For a class at y = 0 with two attributes and no annotation, the attributes start at 32 and the
  // dividing line is at 32 + 40 + 8 = 80. The line is drawn even if one of the two groups is
  // empty.
  const methodsTop = attributesTop + attributes.length * ROW_HEIGHT + 8;
  const rows = (members: ClassMember[], top: number) =>
    members.map((member, row) => drawMember(member, { x: x + PAD_X, y: top + 14 + row * ROW_HEIGHT }));
  const middle = x + width / 2;
  const italic = { 'font-style': 'italic', fill: 'var(--_text-muted)' };
  return element(
    'g',
    { class: 'class-node', 'data-id': node.id, 'data-label': node.label, 'data-annotation': node.annotation },
    ...bandedBox(box, headerHeight(node), 'var(--_node-fill)'),
    node.annotation && plainText({ x: middle, y: y + 14 }, FONTS.annotation, italic, annotationText(node)),
    // Formatting tags have no effect here, because the "<B>" of "Box<B>" is a type parameter.
    plainText({ x: middle, y: attributesTop - 16 }, FONTS.boxName, { fill: 'var(--_text)' }, node.label),
    ...rows(attributes, attributesTop),
    element('path', { d: `M${x} ${methodsTop}h${width}`, stroke: 'var(--_node-stroke)', 'stroke-width': 0.75 }),
    ...rows(methods, methodsTop),
  );
}

function drawMember(member: ClassMember, start: Point): Markup {
  const look = {
    ...MONO,
    fill: 'var(--_text-sec)',
    'font-style': member.isAbstract ? 'italic' : undefined,
    'text-decoration': member.isStatic ? 'underline' : undefined,
  };
  // An empty part stays an empty string and gets no `tspan`.
  const parts = memberParts(member).map(([text, fill]) => text && element('tspan', { fill }, text));
  return plainText(start, FONTS.member, look, ...parts);
}

function drawRelationship({ source, target, type, markerAt, points, ...texts }: ClassRelationship & Route): Markup {
  // The route runs from source to target. `atEnd` gets the route whose last point is at the
  // marker, while `drawCardinality` looks at the first point, so the two use opposite directions
  // for the same class. `toReversed` makes a copy, because `points` is still needed as it is.
  const backwards = points.toReversed();
  return element(
    'g',
    {
      class: 'class-relationship',
      'data-from': source.id,
      'data-to': target.id,
      'data-type': type,
      'data-marker-at': markerAt,
      'data-label': texts.label || undefined,
    },
    connector(points, { 'stroke-dasharray': type === 'dependency' || type === 'realization' ? DASHED : undefined }),
    markerAt && atEnd(markerAt === 'to' ? points : backwards, MARKS[type]),
    drawCardinality(texts.fromCardinality, points, -11),
    drawCardinality(texts.toCardinality, backwards, 13),
  );
}

/**
 * Draws a cardinality such as "1..*" beside the first point of a route, so that it does not touch the line or its
 * marker.
 */
function drawCardinality(text: string, [end, next]: Point[], offsetIfLevel: number): Child {
  if (!text || !end || !next) return undefined;
  // An upright line gets its text 8 to the left and 14 along the line: from (100, 200) towards
  // (100, 260), the text is at (92, 214). A level line to the right with offset -11 gives (106,
  // 189).
  const isUpright = end.x === next.x;
  const at = isUpright
    ? { x: end.x - 8, y: end.y + 14 * Math.sign(next.y - end.y) }
    : { x: end.x + 6 * Math.sign(next.x - end.x), y: end.y + offsetIfLevel };
  // On an upright line both x values are equal, so the anchor is 'end' and the text grows to the
  // left, away from the line.
  const anchor = next.x > end.x ? 'start' : 'end';
  return renderMultilineText(text, at, FONTS.edgeLabel, { 'text-anchor': anchor, fill: 'var(--_text-muted)' });
}
