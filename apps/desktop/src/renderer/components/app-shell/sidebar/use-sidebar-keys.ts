import type { KeyboardEvent } from 'react';
import { store } from '@/atoms/store.ts';
import { useFocusContext } from '@/context/focus.tsx';
import { useFocusZone } from '@/hooks/keyboard/use-focus-zone.ts';
import { idAfterKey } from '@/hooks/keyboard/use-roving-tab-index.ts';
import { findRow } from './sidebar-button.tsx';
import {
  collapsedItemsAtom,
  focusedSidebarItemIdAtom,
  toggleExpanded,
  unifiedSidebarItemsAtom,
} from './sidebar-state.ts';

/**
 * Makes the sidebar a focus zone, and moves through its rows with the arrow keys. The focus only moves after a key, or
 * when the zone itself gets the focus, but never because rows have changed. Enter needs no code here, because the
 * browser clicks the row.
 */
export function useSidebarKeys() {
  const { focusZone } = useFocusContext();
  const { zoneRef } = useFocusZone({ zoneId: 'sidebar', focusFirst });

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const { currentTarget: column, target, key } = event;
    // Ignores the keys of an open menu, which arrive here too. During a drag, the arrow keys move the dragged row.
    if (!(target instanceof HTMLElement) || !column.contains(target) || column.querySelector('[data-dragging]')) return;
    const rowId = target.dataset.rowId;
    if (key === 'PageDown' || key === 'PageUp') stepBetweenParts(column, target, key === 'PageDown' ? 1 : -1);
    else if (!rowId) return;
    else if (key === 'ArrowLeft') setExpanded(rowId, false);
    else if (key === 'ArrowRight') {
      if (!setExpanded(rowId, true)) focusZone('session-list', { intent: 'keyboard' });
    } else if (!moveFrom(rowId, key)) return;
    event.preventDefault();
  }

  return { zoneRef, onKeyDown };
}

function focusFirst(): void {
  focusRow(store.get(focusedSidebarItemIdAtom));
}

function focusRow(rowId = ''): void {
  findRow(rowId)?.focus();
}

/** Moves the focus to another row if the key is Home, End or a vertical arrow key. Returns false for all other keys. */
function moveFrom(rowId: string, key: string): boolean {
  const ids = store.get(unifiedSidebarItemsAtom).map(({ id }) => id);
  const next = idAfterKey(ids, rowId, key);
  if (next) focusRow(next);
  return next !== undefined;
}

/**
 * Opens the section if `isExpanded` is true, and closes it otherwise. Returns false if nothing changes, because the row
 * is not a section or already has the wanted state.
 */
function setExpanded(rowId: string, isExpanded: boolean): boolean {
  const isSection = store.get(unifiedSidebarItemsAtom).some(({ id, items }) => id === rowId && items?.length);
  const changes = isSection && store.get(collapsedItemsAtom).includes(rowId) === isExpanded;
  if (changes) toggleExpanded(rowId);
  return changes;
}

/**
 * Moves between the parts of the sidebar: new session, tree, workspace and help. Tab cannot do this, because it moves
 * to the next zone.
 */
function stepBetweenParts(column: HTMLElement, from: HTMLElement, step: number): void {
  const stops = [...column.querySelectorAll<HTMLElement>('button:not([tabindex="-1"])')];
  stops[stops.indexOf(from) + step]?.focus();
}
