/*
 * Turns a parsed graph into SVG markup in two stages. The first measures the labels and packs the
 * sizes of nodes, groups and links into a layout request; the second takes the boxes and points
 * that come back and draws them. The node and group objects themselves are the keys for their
 * boxes, so both stages must work on the same objects and not on copies. Flowcharts and state
 * diagrams both take this path.
 */
import { type Box, centerOf, type Point, type Size } from '../layout/geometry.ts';
import { layoutGraph, type LayoutRequest, type Spacing } from '../layout/layout.ts';
import { element, type Markup } from '../svg/element.ts';
import type { Drawing } from '../svg/frame.ts';
import { atEnd, bandedBox, connector, renderMultilineTextWithBackground, labelSize, solidHead } from '../svg/parts.ts';
import { renderMultilineText } from '../svg/text.ts';
import { extraHeight, FONTS, measureMultilineText } from '../text/metrics.ts';
import type { MermaidEdge, MermaidGraph, MermaidNode, MermaidSubgraph } from './graph.ts';
import { SHAPES } from './shapes.ts';
import { textColor } from './styles.ts';

const TITLE_INSET = 12;

/**
 * Each link is a copy of its edge with the label's size added, but its source and target are still
 * the objects used as keys in `boxes` and `groups`.
 */
export function flowchartRequest(graph: MermaidGraph, options: Partial<Spacing> = {}): LayoutRequest<MermaidEdge> {
  return {
    direction: graph.direction,
    spacing: {
      padding: options.padding ?? 40,
      nodeSpacing: options.nodeSpacing ?? 28,
      layerSpacing: options.layerSpacing ?? 48,
    },
    endRoom: 16,
    boxes: new Map(graph.nodes.map((node) => [node, estimateNodeSize(node)])),
    groups: new Map(graph.subgraphs.map((group) => [group, headerSize(group)])),
    links: graph.edges.map((edge) => ({ ...edge, labelSize: labelSize(edge.label) })),
  };
}

export function drawFlowchart(graph: MermaidGraph, options: Partial<Spacing>): Drawing {
  const layout = layoutGraph(flowchartRequest(graph, options));
  // Only nodes have a `shape`, so a link to a group keeps its end. Clipping moves the last point,
  // which is why the source end is clipped on reversed points that are then turned back.
  const clip = (points: Point[], end: MermaidEdge['source']) =>
    'shape' in end ? clipToNodeShape(points, end, layout.boxOf(end)) : points;
  // Later elements cover earlier ones: group backgrounds lie under the links, while titles, link
  // labels and nodes lie over them.
  return {
    ...layout.size,
    content: [
      ...graph.subgraphs.map((group) => drawGroup(group, layout.boxOf(group))),
      ...layout.links.map((edge) =>
        drawEdge(edge, clip(clip(edge.points.toReversed(), edge.source).toReversed(), edge.target)),
      ),
      ...graph.subgraphs.map((group) => drawTitle(group, layout.boxOf(group))),
      ...layout.links.map((edge) => renderMultilineTextWithBackground(edge.label, edge.labelCenter)),
      ...graph.nodes.map((node) => drawNode(node, layout.boxOf(node))),
    ],
  };
}

function estimateNodeSize({ label, shape }: MermaidNode): Size {
  const text = measureMultilineText(label, FONTS.nodeLabel);
  // Some sizes in shapes.ts subtract this padding again: the diamond's 48 is 40 + 20 less the 12
  // it needs. Change them together.
  const plain = { width: text.width + 40, height: text.height + 20 };
  const size = SHAPES[shape].size?.(plain) ?? plain;
  // State markers have no brackets, so they stay 24 by 24. The minimum of 60 would stretch their
  // width alone.
  return SHAPES[shape].written ? { ...size, width: Math.max(size.width, 60) } : size;
}

function headerSize({ label }: MermaidSubgraph): Size {
  return {
    width: measureMultilineText(label, FONTS.groupHeader).width + 2 * TITLE_INSET,
    height: 28 + extraHeight(label, FONTS.groupHeader),
  };
}

/** Extends a link to the outline of its node. The layout engine ends every link at a rectangle around the node. */
function clipToNodeShape(points: Point[], { shape }: MermaidNode, box: Box): Point[] {
  const [before, end] = points.slice(-2);
  // Rectangles and subroutines contain every point, so their links return here unchanged.
  if (!before || !end || SHAPES[shape].contains(box, end)) return points;
  let outside = end;
  // The inner point lies straight ahead of the last segment, level with the centre, so the
  // extended link gets no new bend.
  let inside = before.x === end.x ? { x: end.x, y: centerOf(box).y } : { x: centerOf(box).x, y: end.y };
  // Each step halves the gap between the two points. After 12 steps, 100 pixels have shrunk to 100
  // / 4096, about 0.02.
  for (let step = 0; step < 12; step++) {
    const middle = { x: (outside.x + inside.x) / 2, y: (outside.y + inside.y) / 2 };
    if (SHAPES[shape].contains(box, middle)) inside = middle;
    else outside = middle;
  }
  // `inside` never leaves the shape, so the link touches the outline instead of stopping just
  // short of it.
  return [...points.slice(0, -1), inside];
}

function drawGroup(group: MermaidSubgraph, box: Box): Markup {
  return element(
    'g',
    { class: 'subgraph', 'data-id': group.id, 'data-label': group.label },
    ...bandedBox(box, headerSize(group).height, 'var(--_group-fill)'),
  );
}

/**
 * Draws a group's title above the links. The letters have an outline, so that they stay readable where a link crosses
 * the title.
 */
function drawTitle(group: MermaidSubgraph, { x, y }: Box): Markup {
  // `paint-order` puts the wide stroke behind the fill; otherwise it would cover parts of the
  // letters.
  return renderMultilineText(
    group.label,
    { x: x + TITLE_INSET, y: y + headerSize(group).height / 2 },
    FONTS.groupHeader,
    {
      'data-title-of': group.id,
      'text-anchor': 'start',
      fill: 'var(--_text-sec)',
      stroke: 'var(--_group-hdr)',
      'stroke-width': 5,
      'stroke-linejoin': 'round',
      'paint-order': 'stroke',
    },
  );
}

function drawEdge(edge: MermaidEdge, points: Point[]): Markup {
  const width = edge.style === 'thick' ? 2 : 1;
  return element(
    'g',
    {
      class: 'edge',
      'data-from': edge.source.id,
      'data-to': edge.target.id,
      'data-style': edge.style,
      'data-arrow-start': edge.hasArrowStart,
      'data-arrow-end': edge.hasArrowEnd,
      'data-label': edge.label || undefined,
    },
    connector(points, { 'stroke-width': width, 'stroke-dasharray': edge.style === 'dotted' ? '4 4' : undefined }),
    edge.hasArrowStart && atEnd(points.toReversed(), solidHead(width)),
    edge.hasArrowEnd && atEnd(points, solidHead(width)),
  );
}

function drawNode({ id, label, shape, style = {} }: MermaidNode, box: Box): Markup {
  // The outer element has the theme's colours, so they apply where the node has no colour of its own.
  const themed = { fill: 'var(--_node-fill)', stroke: 'var(--_node-stroke)', 'stroke-width': 1 };
  const own = { fill: style.fill, stroke: style.stroke, 'stroke-width': style['stroke-width'] };
  const { x, y } = centerOf(box);
  // The top cap of a cylinder reaches 14 pixels down into the box, so the label moves down to stay
  // clear of it.
  const center = { x, y: shape === 'cylinder' ? y + 5 : y };
  // Without an opaque fill or a text colour of its own, the label inherits `--_text` from this
  // group.
  return element(
    'g',
    { class: 'node', 'data-id': id, 'data-label': label, 'data-shape': shape, fill: 'var(--_text)' },
    element('g', themed, element('g', own, ...SHAPES[shape].draw(box))),
    label !== '' && renderMultilineText(label, center, FONTS.nodeLabel, { fill: textColor(style) }),
  );
}
