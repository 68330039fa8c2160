/*
 * Converts a laid-out sequence diagram to SVG markup. The layout supplies the boxes, points and
 * sizes, and each kind of part has a function that turns one placed item into a group. All parts
 * share the layout's coordinates and sit in one outer group, which applies the shift to the right.
 * SVG paints in document order, so the order of the lists decides what covers what. The colours
 * refer to custom properties that frame sets on the root element.
 */
import { centerOf } from '../layout/geometry.ts';
import { element, type Markup } from '../svg/element.ts';
import type { Drawing } from '../svg/frame.ts';
import { atEnd, connector, DASHED, openHead, solidHead } from '../svg/parts.ts';
import { renderMultilineText } from '../svg/text.ts';
import { extraHeight, FONTS } from '../text/metrics.ts';
import { blockTitle, tabWidth } from './columns.ts';
import { layoutSequenceDiagram, type PositionedSequenceDiagram } from './layout.ts';
import type { SequenceDiagram } from './parser.ts';

type Placed<List extends 'actors' | 'messages' | 'notes' | 'blocks'> = PositionedSequenceDiagram[List][number];

const OUTLINE = { stroke: 'var(--_node-stroke)' };
const THIN_DASHES = { stroke: 'var(--_line)', 'stroke-width': 0.75, 'stroke-dasharray': DASHED };
const MUTED = { fill: 'var(--_text-muted)' };
const FROM_START = { 'text-anchor': 'start' };

export function drawSequenceDiagram(diagram: SequenceDiagram): Drawing {
  // The width and height already include the shift, so they are returned unchanged.
  const { width, height, shift, ...layout } = layoutSequenceDiagram(diagram);
  const lifelines = layout.actors.map(({ actor, box, lifelineTop }) => {
    const { x } = centerOf(box);
    const ends = { x1: x, y1: lifelineTop, x2: x, y2: layout.lifelineBottom };
    return element('line', { class: 'lifeline', 'data-actor': actor.id, ...ends, ...THIN_DASHES });
  });
  // Keeps the order of the layout, which lists an outer bar before the bars inside it.
  const bars = layout.activations.map(({ actor, box }) =>
    element('rect', { class: 'activation', 'data-actor': actor.id, ...box, fill: 'var(--_node-fill)', ...OUTLINE }),
  );
  // Lifelines come first so that bars, notes and actor boxes cover them. If the leftmost part is
  // at -100, the shift is 130 and that part ends up at 30.
  const content = element(
    'g',
    { transform: `translate(${shift} 0)` },
    ...lifelines,
    ...bars,
    ...layout.blocks.map(drawBlock),
    ...layout.messages.map(drawMessage),
    ...layout.notes.map(drawNote),
    ...layout.actors.map(drawActor),
  );
  return { width, height, content: [content] };
}

function drawBlock({ block, box, tabHeight, dividers }: Placed<'blocks'>): Markup {
  const { x, width } = box;
  // The frame has no fill, because it is painted after the lifelines, the bars and any inner
  // blocks, and would hide them. The tab uses the same tabWidth that the columns used to make the
  // frame wide enough. An empty label becomes undefined, which leaves out the attribute.
  return element(
    'g',
    { class: 'sequence-block', 'data-type': block.type, 'data-label': block.label || undefined },
    element('rect', { ...box, fill: 'none', ...OUTLINE }),
    element('rect', { ...box, width: tabWidth(block), height: tabHeight, fill: 'var(--_group-hdr)', ...OUTLINE }),
    renderMultilineText(blockTitle(block), { x: x + 6, y: box.y + tabHeight / 2 }, FONTS.blockHeader, {
      ...FROM_START,
      fill: 'var(--_text-sec)',
    }),
    ...dividers.flatMap(({ y, label }) => {
      // The 8 matches the space that the layout reserves for this label. Half of the extra height
      // moves the middle of a label with several lines down.
      const start = { x: x + 8, y: y + 14 + extraHeight(label, FONTS.edgeLabel) / 2 };
      // An empty label is falsy, so element skips it and only the dashed line remains.
      return [
        element('line', { x1: x, y1: y, x2: x + width, y2: y, ...THIN_DASHES }),
        label && renderMultilineText(`[${label}]`, start, FONTS.edgeLabel, { ...FROM_START, ...MUTED }),
      ];
    }),
  );
}

/**
 * For a self message labelCenter.x is the left edge of the label, so the text has to start there.
 * The last segment of its loop runs to the left, so atEnd turns the head by 180 degrees, back
 * towards the lifeline.
 */
function drawMessage({ message, points, labelCenter }: Placed<'messages'>): Markup {
  const { from, to, label, lineStyle, arrowHead } = message;
  return element(
    'g',
    {
      class: 'message',
      'data-from': from.id,
      'data-to': to.id,
      'data-label': label,
      'data-line-style': lineStyle,
      'data-arrow-head': arrowHead,
      'data-self': from === to,
    },
    connector(points, { 'stroke-dasharray': lineStyle === 'dashed' ? DASHED : undefined }),
    atEnd(points, arrowHead === 'filled' ? solidHead() : openHead(1)),
    renderMultilineText(label, labelCenter, FONTS.edgeLabel, { ...MUTED, ...(from === to && FROM_START) }),
  );
}

function drawNote({ note, box }: Placed<'notes'>): Markup {
  // The path is a small triangle at the top right corner. For a box with x 10, y 100 and width
  // 120, its corners are 124,100 and 130,106 and 124,106.
  return element(
    'g',
    { class: 'note', 'data-position': note.position, 'data-actors': note.actors.map(({ id }) => id).join(',') },
    element('rect', { ...box, fill: 'var(--_group-hdr)', ...OUTLINE, 'stroke-width': 0.75 }),
    element('path', { d: `M${box.x + box.width - 6} ${box.y}l6 6h-6z`, fill: 'var(--_inner-stroke)' }),
    renderMultilineText(note.text, centerOf(box), FONTS.edgeLabel, MUTED),
  );
}

function drawActor({ actor: { id, label, type }, box, lifelineTop }: Placed<'actors'>): Markup {
  const { x, y } = centerOf(box);
  // Drawn around 0,0 and then moved to the middle of the box.
  const figure = element(
    'g',
    { transform: `translate(${x} ${y})`, fill: 'none', stroke: 'var(--_line)' },
    element('circle', { r: 13.5 }),
    element('circle', { cy: -3, r: 4.5 }),
    element('path', { d: 'M-9.5 9.5Q0 2.5 9.5 9.5' }),
  );
  // A figure has its name between the box and the start of the lifeline. With the box ending at 70
  // and the lifeline starting at 94, the name is at 82 - 3 = 79. Other actors have it in the
  // middle of the box.
  const isFigure = type === 'actor';
  return element(
    'g',
    { class: 'actor', 'data-id': id, 'data-label': label, 'data-type': type },
    isFigure ? figure : element('rect', { ...box, rx: 4, fill: 'var(--_node-fill)', ...OUTLINE }),
    renderMultilineText(label, { x, y: isFigure ? (box.y + box.height + lifelineTop) / 2 - 3 : y }, FONTS.nodeLabel, {
      fill: 'var(--_text)',
    }),
  );
}
