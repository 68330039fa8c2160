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
  /** Hears each query, and null when the menu closes. */
  onQuery?(query: string | null): void;
  /** More rows may be on their way. */
  isSearching?: boolean;
  /** Shown for a query without rows. A menu that has none closes then. */
  emptyText?: string;
  heading?: string;
  hint?: string;
  className: string;
}

export interface Trigger extends Span {
  menuIndex: number;
  query: string;
}

export function findTrigger(menus: readonly InlineMenu[], value: string, caret: number): Trigger | null {
  const before = value.slice(0, caret);
  for (const [menuIndex, menu] of menus.entries()) {
    const match = menu.pattern.exec(before);
    if (!match) continue;
    const query = match[0].slice(1);
    return menu.emptyText || menu.rows(query).length > 0 ? { menuIndex, query, start: match.index, end: caret } : null;
  }
  return null;
}

/** The text after a choice. */
export function applyChoice(value: string, trigger: Span, { insert }: Pick<MenuRow, 'insert'>): FieldState {
  const next = replaceSpan(value, trigger, insert ?? '');
  if (insert !== undefined) return next;
  const rest = next.value.trim();
  const caret = next.value.slice(0, trigger.start).trimStart().length;
  return stateAt(rest, Math.min(caret, rest.length));
}
