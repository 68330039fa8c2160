import type { ReactNode } from 'react';
import { replaceSpan, stateAt, type FieldState, type Span } from '../field/pieces.ts';

export interface MenuRow {
  key: string;
  /** The heading above the row. Rows in sequence with the same heading form a section, which shows the heading once. */
  section?: string;
  content: ReactNode;
  /** The text that replaces the sign and the query. If it is missing, both are removed. */
  insert?: string;
  onChoose?(): void;
}

/** A menu that opens at the caret after the user has typed a sign, such as "@". */
export interface InlineMenu {
  /** For screen readers. */
  name: string;
  /** Matches the sign and its query at the end of the text before the caret, such as "@rev". */
  pattern: RegExp;
  rows(query: string): MenuRow[];
  /** Receives each query. Receives null when the "@", "#" or "/" of the menu is no longer before the caret. */
  onQuery?(query: string | null): void;
  /** True while a search is running that may add more rows. */
  isSearching?: boolean;
  /** Shown if no row matches the query. A menu without this text closes instead. */
  emptyText?: string;
  heading?: string;
  hint?: string;
  className: string;
}

export interface Trigger extends Span {
  menuIndex: number;
  query: string;
}

/** The characters of names, in any script. Many Japanese names contain "・". */
const LETTERS = String.raw`\p{L}\p{M}\p{N}_・`;

/**
 * Matches a sign and the word after it. The Japanese input method types the signs in full width. Instead of "/" it
 * types "・", which opens no menu, because Japanese lists begin with it.
 */
export function signPattern(sign: '@' | '#' | '/', otherCharacters = ''): RegExp {
  return new RegExp(String.raw`(?<=^|\s)[${sign}${toFullWidth(sign)}][${LETTERS}${otherCharacters}]*$`, 'u');
}

/**
 * Returns false for a query with a space or a punctuation mark. Such a query may be part of a longer name or of a
 * sentence.
 */
export function isWord(query: string): boolean {
  return WORD.test(query);
}

const WORD = new RegExp(`^[${LETTERS}./-]*$`, 'u');
const toFullWidth = (sign: string) => String.fromCharCode(sign.charCodeAt(0) + 0xfee0);

/** Finds the sign nearest to the caret, and the text after it. */
export function findTrigger(menus: readonly InlineMenu[], value: string, caret: number): Trigger | null {
  const triggers = menus.flatMap(({ pattern }, menuIndex): Trigger[] => {
    const match = pattern.exec(value.slice(0, caret));
    return match ? [{ menuIndex, query: match[0].slice(1), start: match.index, end: caret }] : [];
  });
  return triggers.toSorted((a, b) => b.start - a.start)[0] ?? null;
}

export function isShown({ emptyText }: InlineMenu, query: string, rows: readonly MenuRow[]): boolean {
  return rows.length > 0 || (emptyText !== undefined && isWord(query));
}

/** Returns the text after the user has chosen a row. */
export function applyChoice(value: string, trigger: Span, { insert }: Pick<MenuRow, 'insert'>): FieldState {
  const next = replaceSpan(value, trigger, insert ?? '');
  if (insert !== undefined) return next;
  const rest = next.value.trim();
  const caret = next.value.slice(0, trigger.start).trimStart().length;
  return stateAt(rest, Math.min(caret, rest.length));
}
