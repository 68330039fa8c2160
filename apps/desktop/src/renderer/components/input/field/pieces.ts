import type { MentionMatch } from '@zorva-agent/shared/mentions';

/** Offsets in a value, in UTF-16 code units. */
export interface Span {
  start: number;
  end: number;
}

export interface FieldState {
  value: string;
  selection: Span;
}

export function stateAt(value: string, caret = value.length): FieldState {
  return { value, selection: { start: caret, end: caret } };
}

export function replaceSpan(value: string, { start, end }: Span, text: string): FieldState {
  return stateAt(value.slice(0, start) + text + value.slice(end), start + text.length);
}

/** Returns what the user has typed since `before`. For example, this is "c" if the text was "ab" and is now "abc". */
export function typedSince(before: FieldState, value: string): string {
  const head = before.value.slice(0, before.selection.start);
  const tail = before.value.slice(before.selection.end);
  let start = 0;
  while (start < head.length && head[start] === value[start]) start++;
  let end = value.length;
  while (end > start && tail.length > value.length - end && tail.at(end - value.length - 1) === value[end - 1]) end--;
  return value.slice(start, end);
}

/**
 * Returns the new place of the caret if the text was changed by something other than the user's typing. `before` is the
 * old text with its caret.
 */
export function caretIn(value: string, before: FieldState): number {
  const { end } = before.selection;
  const tail = before.value.slice(end);
  if (value.endsWith(tail)) return value.length - tail.length;
  return value.startsWith(before.value.slice(0, end)) ? end : value.length;
}

export function spanOf({ startIndex, fullMatch }: MentionMatch): Span {
  return { start: startIndex, end: startIndex + fullMatch.length };
}

/** Splits the value into texts and mentions. A mention inside the path of another mention is part of that path. */
export function toPieces(value: string, matches: readonly MentionMatch[]): (string | MentionMatch)[] {
  const pieces: (string | MentionMatch)[] = [];
  let position = 0;
  for (const match of matches) {
    if (match.startIndex < position) continue;
    pieces.push(value.slice(position, match.startIndex), match);
    position = spanOf(match).end;
  }
  return [...pieces, value.slice(position)];
}
