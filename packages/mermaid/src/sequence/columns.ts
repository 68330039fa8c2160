/*
 * Turns the actors and steps of a diagram into one centre per actor and derives the range of each
 * box, label and frame from those centres. The constructor gathers the distances that the steps
 * need, nested steps included, and then places the actors from left to right in a single pass.
 * Ranges are worked out on request after that, and a block's range comes from the ranges of its
 * own steps. Block ranges are cached by object, so a block's steps must not change once its range
 * has been requested.
 */
import { evenUp } from '../layout/geometry.ts';
import { FONTS, measureMultilineText } from '../text/metrics.ts';
import type { SequenceActor, SequenceBlock, SequenceDiagram, SequenceNote, SequenceStep } from './parser.ts';

// Calculates the horizontal positions in a sequence diagram. layout.ts uses them and calculates the vertical positions.

export interface Span {
  left: number;
  right: number;
}

export const PADDING = 30;
/**
 * The label starts 38 from the lifeline, which leaves 8 between it and the loop's outer edge at
 * 30.
 */
export const SELF_LOOP = { width: 30, height: 20, labelOffset: 38 };
const ACTOR_GAP = 140;
const NOTE_GAP = 10;
const BLOCK_PAD_X = 10;

export const textWidth = (text: string) => measureMultilineText(text, FONTS.edgeLabel).width;
const actorWidth = ({ label }: SequenceActor) =>
  evenUp(Math.max(80, measureMultilineText(label, FONTS.nodeLabel).width + 32));
export const blockTitle = ({ type, label }: SequenceBlock) => (label ? `${type} [${label}]` : type);
export const tabWidth = (block: SequenceBlock) =>
  evenUp(measureMultilineText(blockTitle(block), FONTS.blockHeader).width + 16);
const noteWidth = ({ text }: SequenceNote) => evenUp(Math.max(120, textWidth(text) + 16));

export const around = (center: number, width: number): Span => ({
  left: center - width / 2,
  right: center + width / 2,
});
/**
 * Ranges that only touch do not overlap: 0 to 10 and 10 to 20 gives false.
 */
export const overlap = (a: Span, b: Span) => a.left < b.right && b.left < a.right;
/**
 * Needs at least one span. An empty list would give a range from Infinity to -Infinity.
 */
export const union = (spans: Span[]): Span => ({
  left: Math.min(...spans.map(({ left }) => left)),
  right: Math.max(...spans.map(({ right }) => right)),
});

export class Columns {
  readonly #centers = new Map<SequenceActor, number>();
  readonly #spans = new Map<SequenceStep, Span>();
  readonly #actors: SequenceActor[];

  constructor({ actors, steps }: SequenceDiagram) {
    this.#actors = actors;
    const needs = steps.flatMap((step) => distancesFor(step, actors));
    for (const [index, actor] of actors.entries()) {
      const previous = actors[index - 1];
      const half = actorWidth(actor) / 2;
      // Keeps at least 40 between neighbouring boxes. Two boxes of width 80 need only 40 + 40 + 40
      // = 120, so the gap of 140 applies and the centres are 70 and 210.
      let center = previous
        ? this.centerOf(previous) + Math.max(ACTOR_GAP, actorWidth(previous) / 2 + half + 40)
        : PADDING + half;
      for (const { ends, distance } of needs) {
        const other = ends[0] === actor ? ends[1] : ends[1] === actor ? ends[0] : undefined;
        // A pair counts only when its second actor is reached, because the first one has a centre
        // by then. Centres move only to the right, so earlier results stay valid.
        if (other && this.#centers.has(other)) center = Math.max(center, this.centerOf(other) + evenUp(distance));
      }
      this.#centers.set(actor, center);
    }
  }

  centerOf(actor: SequenceActor | undefined): number {
    return (actor && this.#centers.get(actor)) ?? 0;
  }

  /**
   * An arrow function, because it is passed to map without its object.
   */
  boxOf = (actor: SequenceActor): Span => around(this.centerOf(actor), actorWidth(actor));

  /** The horizontal range of a note's box, a block's frame or a message's label. */
  spanOf(step: Exclude<SequenceStep, { kind: 'divider' }>): Span {
    if (step.kind === 'note') return this.#noteSpan(step);
    if (step.kind === 'block') {
      const span = this.#spans.get(step) ?? this.#blockSpan(step);
      this.#spans.set(step, span);
      return span;
    }
    const width = evenUp(textWidth(step.label));
    const [from, to] = [this.centerOf(step.from), this.centerOf(step.to)];
    const left = from + SELF_LOOP.labelOffset;
    return from === to ? { left, right: left + width } : around((from + to) / 2, width);
  }

  /**
   * Returns the horizontal ranges that the steps cover, including the boxes of the actors that send and receive
   * messages.
   */
  spansOf(steps: SequenceStep[]): Span[] {
    return steps.flatMap((step) => {
      if (step.kind === 'divider') return [];
      return [this.spanOf(step), ...(step.kind === 'message' ? [step.from, step.to].map(this.boxOf) : [])];
    });
  }

  #noteSpan(note: SequenceNote): Span {
    const width = noteWidth(note);
    const [first] = note.actors;
    if (!first || note.position === 'over') {
      return around(Math.round((this.centerOf(first) + this.centerOf(note.actors.at(-1))) / 2), width);
    }
    // Leaves 10 between the actor's box and the note. For widths 80 and 120 the offset is 40 + 10
    // + 60 = 110, so a note to the left of a centre at 70 starts at -100.
    const offset = actorWidth(first) / 2 + NOTE_GAP + width / 2;
    return around(this.centerOf(first) + (note.position === 'left' ? -offset : offset), width);
  }

  #blockSpan(block: SequenceBlock): Span {
    const inside = this.spansOf(block.steps);
    // A block without messages, notes or inner blocks spans all actors.
    const content = union(inside.length > 0 ? inside : this.#actors.map(this.boxOf));
    const left = content.left - BLOCK_PAD_X;
    const titles = block.steps.map((step) => (step.kind === 'divider' ? evenUp(textWidth(`[${step.label}]`)) + 16 : 0));
    // Only the right edge moves to make room for the title tab and the divider labels.
    return { left, right: Math.max(content.right + BLOCK_PAD_X, left + Math.max(tabWidth(block), ...titles)) };
  }
}

/** Returns the distances that pairs of actors need, so that no text covers the lifeline of an unrelated actor. */
function distancesFor(
  step: SequenceStep,
  actors: SequenceActor[],
): { ends: (SequenceActor | undefined)[]; distance: number }[] {
  // Beyond the first or last actor the neighbour is undefined, and the constructor ignores such a
  // pair.
  const beside = (actor: SequenceActor, side: number, distance: number) => ({
    ends: [actor, actors[actors.indexOf(actor) + side]],
    distance,
  });
  if (step.kind === 'block') return step.steps.flatMap((inner) => distancesFor(inner, actors));
  if (step.kind === 'message') {
    const width = textWidth(step.label);
    if (step.from === step.to) return [beside(step.from, 1, SELF_LOOP.labelOffset + width + 12)];
    return [{ ends: [step.from, step.to], distance: width + 24 }];
  }
  const first = step.kind === 'note' && step.actors[0];
  if (!first) return [];
  const width = noteWidth(step);
  if (step.position !== 'over') {
    return [beside(first, step.position === 'left' ? -1 : 1, actorWidth(first) / 2 + width + 2 * NOTE_GAP)];
  }
  const last = step.actors.at(-1);
  // Lets the note extend at most 70 past each outer lifeline, which is half of the smallest gap. A
  // negative distance has no effect.
  if (last !== first) return [{ ends: [first, last], distance: width - ACTOR_GAP }];
  return [-1, 1].map((side) => beside(first, side, width / 2 + NOTE_GAP));
}
