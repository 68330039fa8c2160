import { MAX_HIGHLIGHTED_LENGTH } from './highlighted-code.tsx';

/** Some rows of a long text. They are drawn only while they are near the visible part. */
export interface TextPiece {
  start: number;
  end: number;
  rows: number;
  /** Counted from 0. Undefined if the piece continues a line that is too long for one row. */
  firstLine?: number;
}

interface CutText {
  pieces: TextPiece[];
  /** The number of characters in the longest row. */
  longestRow: number;
  lineCount: number;
  /**
   * The index at which the text is cut off. Without this limit, a very long text would make the page too high for the
   * browser.
   */
  end: number;
}

const ROWS_IN_PIECE = 200;
const MAX_PIECE_LENGTH = 50_000;
const MAX_ROW_LENGTH = 10_000;

/**
 * Cuts a text into pieces. A text that is short enough to be highlighted stays in one piece, because its colours can
 * depend on all the text before.
 */
export function cutText(text: string, maxRows: number): CutText {
  const pieces: TextPiece[] = [];
  const isShort = text.length <= MAX_HIGHLIGHTED_LENGTH;
  let open: TextPiece | undefined;
  let longestRow = 0;
  let lineCount = 0;
  let end = 0;
  let rows = 0;
  for (let isLast = false; !isLast && rows < maxRows; lineCount++) {
    const lineBreak = text.indexOf('\n', end);
    isLast = lineBreak < 0;
    const next = isLast ? text.length : lineBreak + 1;
    const length = next - end;
    if (length > MAX_ROW_LENGTH && !isShort) {
      open = undefined;
      for (let start = end; start < next && rows < maxRows; start = end, rows++) {
        end = Math.min(start + MAX_ROW_LENGTH, next);
        if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end++; // an emoji is two characters, which must stay together
        pieces.push({ start, end, rows: 1, firstLine: start === next - length ? lineCount : undefined });
      }
      longestRow = MAX_ROW_LENGTH;
      continue;
    }
    if (!open || (!isShort && (open.rows === ROWS_IN_PIECE || next - open.start > MAX_PIECE_LENGTH))) {
      open = { start: end, end, rows: 0, firstLine: lineCount };
      pieces.push(open);
    }
    open.end = end = next;
    open.rows++;
    rows++;
    longestRow = Math.max(longestRow, length);
  }
  return { pieces, longestRow, lineCount, end };
}

/**
 * Returns the selected part of a text. Each of the `elements` shows one piece, and is empty while that piece is not
 * drawn.
 */
export function selectedText(range: Range, text: string, pieces: TextPiece[], elements: HTMLCollection): string {
  return pieces
    .map(({ start, end }, index) => {
      const element = elements[index];
      if (!element || !range.intersectsNode(element)) return '';
      const hasStart = element.contains(range.startContainer);
      const hasEnd = element.contains(range.endContainer);
      if (!hasStart && !hasEnd) return text.slice(start, end);
      const part = document.createRange();
      part.selectNodeContents(element);
      if (hasStart) part.setStart(range.startContainer, range.startOffset);
      if (hasEnd) part.setEnd(range.endContainer, range.endOffset);
      return String(part);
    })
    .join('');
}
