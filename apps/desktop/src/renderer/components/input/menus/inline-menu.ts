import type { ReactNode } from 'react';
import { replaceSpan, stateAt, type FieldState, type Span } from '../field/pieces.ts';

export interface MenuRow {
  key: string;
  /** A heading stands above the first row of each section. */
  section?: string;
  content: ReactNode;
  /** Takes the place of the sign and its query. Without it they are only removed. */
  insert?: string;
  onChoose?(): void;
}

/** A menu that opens at the caret, behind a sign that was typed. */
export interface InlineMenu {
  /** For screen readers. */
  name: string;
  /** Matches the sign and its query at the end of the text before the caret. */
  pattern: RegExp;
  rows(query: string): MenuRow[];
  /** Receives each query, and null when the sign no longer stands before the caret. */
  onQuery?(query: string | null): void;
  /** More rows may be on their way. */
  isSearching?: boolean;
  /** Shown for a word without rows. A menu without this text closes then. */
  emptyText?: string;
  heading?: string;
  hint?: string;
  className: string;
}

export interface Trigger extends Span {
  menuIndex: number;
  query: string;
}

/** What names are written with, in any script. "・" stands inside many Japanese names. */
const LETTERS = String.raw`\p{L}\p{M}\p{N}_・`;

/**
 * Matches a sign and the word behind it. The Japanese input method types the signs in full width. For "/" it types "・",
 * which opens no menu, because Japanese lists begin with it.
 */
export function signPattern(sign: '@' | '#' | '/', otherCharacters = ''): RegExp {
  return new RegExp(String.raw`(?<=^|\s)[${sign}${toFullWidth(sign)}][${LETTERS}${otherCharacters}]*$`, 'u');
}

/** False for a query with a blank or a punctuation mark, which is part of a longer name or of a sentence. */
export function isWord(query: string): boolean {
  return WORD.test(query);
}

const WORD = new RegExp(`^[${LETTERS}./-]*$`, 'u');
const toFullWidth = (sign: string) => String.fromCharCode(sign.charCodeAt(0) + 0xfee0);

/** The sign nearest to the caret, with what was typed behind it. */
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

/** The text after a choice. */
export function applyChoice(value: string, trigger: Span, { insert }: Pick<MenuRow, 'insert'>): FieldState {
  const next = replaceSpan(value, trigger, insert ?? '');
  if (insert !== undefined) return next;
  const rest = next.value.trim();
  const caret = next.value.slice(0, trigger.start).trimStart().length;
  return stateAt(rest, Math.min(caret, rest.length));
}
