/*
 * Reads the lines of a sequence diagram into a list of actors and a tree of steps. Each reader
 * pairs a pattern with a function, and these functions share the open blocks, the open activation
 * bars and the last message. A new step goes into the innermost open block, or to the top level if
 * none is open. Activation bars do not become steps: their starts and ends are recorded on
 * messages, so the order of the lines matters.
 */
import { checkSize } from '../text/limits.ts';
import {
  type LineReader,
  type Line,
  getOrCreate,
  NAME,
  normalizeBrTags,
  readLines,
  type Scope,
  SKIPPED_LOOKS,
  whole,
} from '../text/lines.ts';

export interface SequenceActor {
  id: string;
  label: string;
  type: 'participant' | 'actor';
}

export interface SequenceMessage {
  kind: 'message';
  from: SequenceActor;
  to: SequenceActor;
  label: string;
  lineStyle: 'solid' | 'dashed';
  arrowHead: 'filled' | 'open';
  /** Starts an activation bar at the receiver. */
  activate: boolean;
  /** The actors whose innermost activation bar ends here. */
  deactivates: SequenceActor[];
}

export interface SequenceNote {
  kind: 'note';
  actors: SequenceActor[];
  text: string;
  position: 'left' | 'right' | 'over';
}

export interface SequenceBlock {
  kind: 'block';
  type: string;
  label: string;
  steps: SequenceStep[];
}

export type SequenceStep = SequenceMessage | SequenceNote | SequenceBlock | { kind: 'divider'; label: string };

export interface SequenceDiagram {
  kind: 'sequence';
  actors: SequenceActor[];
  steps: SequenceStep[];
}

const DECLARATION = whole`(participant|actor) (${NAME})(?: as (.+))?`;
/**
 * The outer RegExp only sets new flags, so that the keywords match in upper and lower case.
 */
const NOTE = new RegExp(whole`note (left of|right of|over) (${NAME}(?: ?, ?${NAME})*) ?:(?!::)(.+)`, 'iu');
/**
 * The lookahead refuses a colon that two more colons follow, so ":::" does not start a label.
 */
const MESSAGE = whole`(${NAME}) ?(--?(?:>>|>|\)|x)) ?([+-]?) ?(${NAME}) ?:(?!::)(.+)`;
const ACTIVATION = whole`(de)?activate (${NAME})`;
const BLOCK = whole`(loop|alt|opt|par|critical|break|rect)(?: (.*))?`;
const DIVIDER = whole`(?:else|and)(?: (.*))?`;

export function parseSequenceDiagram(body: Line[]): SequenceDiagram {
  // A Map keeps its insertion order, so actors get their columns in the order of their first
  // mention. Later code compares actors by identity, for example to detect a self message, so each
  // id must have a single object.
  const actors = new Map<string, SequenceActor>();
  const steps: SequenceStep[] = [];
  const blocks: SequenceBlock[] = [];
  const scopes: Scope[] = [];
  const counts = { message: 0, note: 0, block: 0, divider: 0 };
  /**
   * The open activation bars of each actor. The value is true for a bar that is drawn. It is false for a bar that a
   * separate "activate" line has started, because such bars are not drawn.
   */
  const bars = new Map<string, boolean[]>();
  let lastMessage: SequenceMessage | undefined;

  const actor = (id: string, label = id, type: SequenceActor['type'] = 'participant') =>
    getOrCreate(actors, id, () => ({ id, label, type }));
  const add = (step: SequenceStep) => {
    counts[step.kind]++;
    (blocks.at(-1)?.steps ?? steps).push(step);
    if (step.kind === 'message') lastMessage = step;
  };
  const beginBar = (id: string, isDrawn: boolean) => void getOrCreate(bars, id, () => []).push(isDrawn);
  // Removes the innermost bar, but only a drawn one is noted on the last message. With the bars
  // [true, false], the first call changes no message and the second one ends the drawn bar.
  // Without an open bar nothing happens.
  const endBar = (id: string) => void (bars.get(id)?.pop() && lastMessage?.deactivates.push(actor(id)));

  const readers: LineReader[] = [
    [
      DECLARATION,
      ([type, id = '', label]) => void actor(id, normalizeBrTags(label || id), type === 'actor' ? type : 'participant'),
    ],
    [
      NOTE,
      ([place = '', ids = '', text = '']) =>
        add({
          kind: 'note',
          actors: ids.split(',').map((id) => actor(id.trim())),
          text: normalizeBrTags(text),
          position: /^left/i.test(place) ? 'left' : /^right/i.test(place) ? 'right' : 'over',
        }),
    ],
    [
      MESSAGE,
      ([from = '', arrow = '', sign, to = '', label = '']) => {
        add({
          kind: 'message',
          from: actor(from),
          to: actor(to),
          label: normalizeBrTags(label),
          lineStyle: arrow.startsWith('--') ? 'dashed' : 'solid',
          arrowHead: />>|x/.test(arrow) ? 'filled' : 'open',
          activate: sign === '+',
          deactivates: [],
        });
        // The message must already be added here, because endBar writes to lastMessage. A plus
        // starts a bar at the receiver, and a minus ends one at the sender.
        if (sign === '+') beginBar(to, true);
        if (sign === '-') endBar(from);
      },
    ],
    [ACTIVATION, ([ends, id = '']) => (ends ? endBar(id) : beginBar(id, false))],
    [
      BLOCK,
      ([type = '', label = ''], line) => {
        const block: SequenceBlock = { kind: 'block', type, label: normalizeBrTags(label), steps: [] };
        // Must run before the block is pushed to the open blocks, or the block would become a step
        // of itself.
        add(block);
        blocks.push(block);
        // A "box" also ends with "end" but has no onClose, so its end leaves the open blocks
        // alone.
        scopes.push({ line, closer: /^end$/, onClose: () => blocks.pop() });
      },
    ],
    [DIVIDER, ([label = '']) => blocks.length > 0 && add({ kind: 'divider', label: normalizeBrTags(label) })],
    [/^box(?:\s|$)/, (_, line) => void scopes.push({ line, closer: /^end$/ })],
    ...SKIPPED_LOOKS,
  ];
  readLines(body, readers, scopes);
  // Without actors the first argument is 0, whatever notes, blocks and dividers were counted.
  checkSize(actors.size && actors.size + counts.note + counts.block + counts.divider, counts.message);
  return { kind: 'sequence', actors: [...actors.values()], steps };
}
