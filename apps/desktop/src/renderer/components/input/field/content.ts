import type { MentionMatch } from '@zorva-agent/shared/mentions';
import type { Span } from './pieces.ts';

// Converts between the value of a field, which is plain text, and the nodes of its editable element.

/** An invisible character that gives the caret a position beside a chip. It is never part of the value. */
const GUARD = '\u200B';

/** An empty element that cannot be edited. A chip is drawn into it. */
export interface ChipSlot {
  element: HTMLElement;
  mention: MentionMatch;
}

/** A node and the text that it adds to the value. */
interface Leaf {
  node: Node;
  kind: 'text' | 'chip' | 'break' | 'block';
  text: string;
}

export function writeContent(root: HTMLElement, pieces: readonly (string | MentionMatch)[]): ChipSlot[] {
  const slots: ChipSlot[] = [];
  const nodes = pieces.flatMap((piece, index): (Node | string)[] => {
    if (typeof piece !== 'string') {
      const element = createSlot(piece);
      slots.push({ element, mention: piece });
      return [element];
    }
    const text = (index > 0 ? GUARD : '') + piece;
    if (text !== '' && !text.endsWith('\n')) return [text];
    // Adds an invisible character to an empty line, because the browser would not show the line without any content.
    if (index < pieces.length - 1) return [text + GUARD];
    return [...(text ? [text] : []), document.createElement('br')];
  });
  root.replaceChildren(...nodes);
  return slots;
}

export function readValue(root: HTMLElement): string {
  const text = leavesOf(root).reduce((all, leaf) => all + leaf.text, '');
  // Removes the last line break. The browser only needs it to show an empty last line.
  return withoutGuards(text.replace(/\n$/, ''));
}

/**
 * Returns the chips in the field. `text` is the mention that a chip stands for, such as "[skill:review]". `start` and
 * `end` are the place of the mention in the value.
 */
export function readChips(root: HTMLElement): (Span & { element: HTMLElement; text: string })[] {
  let end = 0;
  return leavesOf(root).flatMap(({ node, kind, text }) => {
    const start = end;
    end += withoutGuards(text).length;
    return kind === 'chip' && node instanceof HTMLElement ? [{ element: node, text, start, end }] : [];
  });
}

/** Returns null if the page's selection is outside the element. */
export function readSelection(root: HTMLElement, valueLength: number): Span | null {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  if (!range || !root.contains(range.commonAncestorContainer)) return null;
  const leaves = leavesOf(root);
  const offset = (node: Node, index: number) => Math.min(offsetAt(leaves, node, index), valueLength);
  return { start: offset(range.startContainer, range.startOffset), end: offset(range.endContainer, range.endOffset) };
}

export function writeSelection(root: HTMLElement, { start, end }: Span): void {
  getSelection()?.setBaseAndExtent(...pointAt(root, start), ...pointAt(root, end));
}

export function withoutGuards(text: string): string {
  return text.replaceAll(GUARD, '');
}

/** Returns the end of the selection that moves while the user holds Shift. */
export function readMovingEnd(root: HTMLElement): number | null {
  const selection = getSelection();
  if (!selection?.focusNode || !root.contains(selection.focusNode)) return null;
  return offsetAt(leavesOf(root), selection.focusNode, selection.focusOffset);
}

export function writeMovingEnd(root: HTMLElement, offset: number): void {
  getSelection()?.extend(...pointAt(root, offset));
}

function createSlot({ fullMatch }: MentionMatch): HTMLElement {
  const element = document.createElement('span');
  element.contentEditable = 'false';
  element.className = 'mention-badge group/mention';
  Object.assign(element.dataset, { mention: 'true', mentionText: fullMatch });
  return element;
}

function leavesOf(parent: Node, leaves: Leaf[] = []): Leaf[] {
  for (const node of parent.childNodes) {
    if (node instanceof Text) {
      if (node.data) leaves.push({ node, kind: 'text', text: node.data });
    } else if (node instanceof HTMLElement && node.dataset.mentionText) {
      leaves.push({ node, kind: 'chip', text: node.dataset.mentionText });
    } else if (node instanceof HTMLBRElement) {
      leaves.push({ node, kind: 'break', text: '\n' });
    } else {
      const isLineOpen = leaves.at(-1)?.text.endsWith('\n') === false;
      if (node instanceof HTMLDivElement && isLineOpen) leaves.push({ node, kind: 'block', text: '\n' });
      leavesOf(node, leaves);
    }
  }
  return leaves;
}

function offsetAt(leaves: readonly Leaf[], container: Node, index: number): number {
  const point = new Range();
  point.setStart(container, index);
  let offset = 0;
  for (const { node, kind, text } of leaves) {
    if (kind === 'text' && node === container) return offset + withoutGuards(text.slice(0, index)).length;
    if (point.comparePoint(node, 0) > 0) break;
    offset += withoutGuards(text).length;
  }
  return offset;
}

/**
 * Returns the node and the index in it for an offset in the value. An offset inside a mention becomes the position
 * after its chip.
 */
function pointAt(root: HTMLElement, offset: number): [Node, number] {
  let left = offset;
  for (const { node, kind, text } of leavesOf(root)) {
    const { length } = withoutGuards(text);
    if (kind === 'text' && left <= length) return [node, indexAfter(text, left)];
    if (kind !== 'text' && left <= 0 && node.parentNode) {
      return [node.parentNode, [...node.parentNode.childNodes].findIndex((child) => child === node)];
    }
    left = Math.max(0, left - length);
  }
  return [root, root.childNodes.length];
}

/**
 * Returns the index in `text` after `count` characters of the value. Invisible guard characters are not counted, and
 * those directly after this position are skipped.
 */
function indexAfter(text: string, count: number): number {
  let index = 0;
  for (let left = count; left > 0 || text[index] === GUARD; index++) if (text[index] !== GUARD) left--;
  return index;
}
