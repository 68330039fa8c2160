import { type Box, evenUp, type Point, type Size } from '../layout/geometry.ts';
import { getOrCreate } from '../text/lines.ts';
import { extraHeight, FONTS } from '../text/metrics.ts';
import { blockTitle, Columns, overlap, PADDING, SELF_LOOP, type Span, textWidth, union } from './columns.ts';
import type {
  SequenceActor,
  SequenceBlock,
  SequenceDiagram,
  SequenceMessage,
  SequenceNote,
  SequenceStep,
} from './parser.ts';

export interface PositionedSequenceDiagram extends Size {
  /**
   * The whole diagram must be moved to the right by this distance, because its leftmost part can have a negative
   * position.
   */
  shift: number;
  actors: { actor: SequenceActor; box: Box; lifelineTop: number }[];
  lifelineBottom: number;
  messages: { message: SequenceMessage; points: Point[]; labelCenter: Point }[];
  activations: { actor: SequenceActor; box: Box }[];
  notes: { note: SequenceNote; box: Box }[];
  blocks: { block: SequenceBlock; box: Box; tabHeight: number; dividers: { y: number; label: string }[] }[];
}

const ACTOR_HEIGHT = 40;
const ROW_HEIGHT = 40;
const BAR_WIDTH = 10;
/** The distance from a message's line up to the top of a one-line label. */
const LABEL_HEIGHT = 16;
const EVERYWHERE = { left: -Infinity, right: Infinity };

const boxOf = ({ left, right }: Span, y: number, height: number): Box => ({ x: left, y, width: right - left, height });
const extra = (text: string) => extraHeight(text, FONTS.edgeLabel);

/** Places rows at a fixed distance. A row moves further down only if it would cover something. */
export function layoutSequenceDiagram(diagram: SequenceDiagram): PositionedSequenceDiagram {
  const columns = new Columns(diagram);
  const messages: PositionedSequenceDiagram['messages'] = [];
  const activations: PositionedSequenceDiagram['activations'] = [];
  const notes: PositionedSequenceDiagram['notes'] = [];
  const blocks: PositionedSequenceDiagram['blocks'] = [];
  const openBars = new Map<SequenceActor, number[]>();

  const taken: (Span & { bottom: number })[] = [];
  const take = (span: Span, bottom: number) => taken.push({ ...span, bottom });
  const floorOf = (span: Span) => Math.max(0, ...taken.map((other) => (overlap(span, other) ? other.bottom : 0)));

  const actors = diagram.actors.map((actor) => {
    const more = evenUp(extraHeight(actor.label, FONTS.nodeLabel));
    // An actor that is drawn as a figure has its name below the figure.
    const [height, below] = actor.type === 'actor' ? [ACTOR_HEIGHT, 24 + more] : [ACTOR_HEIGHT + more, 0];
    return { actor, box: boxOf(columns.boxOf(actor), PADDING, height), lifelineTop: PADDING + height + below };
  });
  take(EVERYWHERE, Math.max(...actors.map(({ lifelineTop }) => lifelineTop)));
  /** The vertical position of the next message. If something is already drawn there, the message is placed below it. */
  let y = floorOf(EVERYWHERE) + 20;

  function closeBar(actor: SequenceActor, bottom: number): void {
    const open = openBars.get(actor) ?? [];
    const top = open.pop();
    if (top === undefined) return;
    const x = columns.centerOf(actor) - BAR_WIDTH / 2 + 4 * open.length;
    // The inner bar closes first, but must be drawn last, so that it is on top of the outer bar.
    activations.unshift({ actor, box: { x, y: top, width: BAR_WIDTH, height: bottom - top } });
  }

  function placeMessage(message: SequenceMessage): void {
    const label = columns.spanOf(message);
    const [x1, x2] = [columns.centerOf(message.from), columns.centerOf(message.to)];
    const line = { left: Math.min(x1, x2) - 1, right: Math.max(x1, x2) + 1 };
    const more = extra(message.label);
    const x = (label.left + label.right) / 2;
    if (message.from === message.to) {
      y = Math.max(y, floorOf(union([line, label])) + 10);
      const [right, bottom] = [x1 + SELF_LOOP.width, y + SELF_LOOP.height + more];
      const points = [
        { x: x1, y },
        { x: right, y },
        { x: right, y: bottom },
        { x: x1, y: bottom },
      ];
      messages.push({ message, points, labelCenter: { x: label.left, y: (y + bottom) / 2 } });
      take(EVERYWHERE, bottom + 4);
    } else {
      y = Math.max(y + more, floorOf(label) + LABEL_HEIGHT + more + 4, floorOf(line) + 10);
      messages.push({
        message,
        points: [
          { x: x1, y },
          { x: x2, y },
        ],
        labelCenter: { x, y: y - 9 - more / 2 },
      });
      take(EVERYWHERE, y + 4);
    }
    if (message.activate) getOrCreate(openBars, message.to, () => []).push(y);
    for (const actor of message.deactivates) closeBar(actor, y);
    y += message.from === message.to ? ROW_HEIGHT + 30 + more : ROW_HEIGHT;
  }

  function placeNote(note: SequenceNote): void {
    const span = columns.spanOf(note);
    const box = boxOf(span, Math.max(floorOf(span) + 4, notes.at(-1)?.box.y ?? 0), 27 + extra(note.text));
    notes.push({ note, box });
    take(span, box.y + box.height);
    // Moves the position of the next message down, because a later step must not be drawn above an earlier one.
    y = Math.max(y, box.y + box.height + 5);
  }

  function placeBlock(block: SequenceBlock): void {
    const span = columns.spanOf(block);
    const top = Math.max(y - 12, floorOf(EVERYWHERE) + 8);
    const tabHeight = 18 + extra(blockTitle(block));
    take(EVERYWHERE, top + tabHeight);
    y = top + tabHeight + 22;

    const dividers: { y: number; label: string }[] = [];
    for (const step of block.steps) {
      place(step);
      if (step.kind !== 'divider') continue;
      const line = Math.max(y - 4, floorOf(EVERYWHERE) + 8);
      dividers.push({ y: line, label: step.label });
      take(EVERYWHERE, line + 4);
      const right = span.left + 8 + textWidth(`[${step.label}]`);
      if (step.label) take({ left: span.left, right }, line + 20 + extra(step.label));
      y = line + 28;
    }
    const bottom = floorOf(EVERYWHERE) + 16;
    blocks.push({ block, box: boxOf(span, top, bottom - top), tabHeight, dividers });
    take(EVERYWHERE, bottom);
    y = Math.max(y, bottom + 20);
  }

  function place(step: SequenceStep): void {
    if (step.kind === 'message') placeMessage(step);
    else if (step.kind === 'note') placeNote(step);
    else if (step.kind === 'block') placeBlock(step);
  }

  diagram.steps.forEach(place);
  for (const [actor, open] of openBars) while (open.length > 0) closeBar(actor, y - ROW_HEIGHT / 2);

  const { left, right } = union([...diagram.actors.map(columns.boxOf), ...columns.spansOf(diagram.steps)]);
  const shift = Math.ceil(PADDING - left);
  const size = { width: Math.max(200, Math.ceil(right + shift + PADDING)), height: y + PADDING };
  return { ...size, shift, actors, lifelineBottom: y, messages, activations, notes, blocks };
}
