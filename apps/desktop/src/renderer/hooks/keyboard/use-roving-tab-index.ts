import { useState, type KeyboardEvent } from 'react';

interface RovingOptions {
  /** In the order in which they are drawn. */
  ids: string[];
  selectedId: string | null;
  /** A key has led to the item. With Shift, `isExtending`. */
  onNavigate(id: string, isExtending: boolean): void;
}

export const itemElementId = (id: string) => `item-${id}`;

/** Where a key leads in a column that wraps. Without a place to start from, the arrows lead to its ends. */
export function idAfterKey(ids: string[], fromId: string | undefined, key: string): string | undefined {
  const from = ids.indexOf(fromId ?? '');
  const to = { ArrowDown: (from + 1) % ids.length, ArrowUp: Math.max(from, 0) - 1, Home: 0, End: -1 }[key];
  return to === undefined ? undefined : ids.at(to);
}

/**
 * The keyboard's place in a list: the one item that Tab reaches. It stays with its item when the order changes, passes
 * to the one that takes the place of an item that has gone, and follows the selection.
 */
export function useRovingTabIndex({ ids, selectedId, onNavigate }: RovingOptions) {
  const [place, setPlace] = useState({ id: selectedId, index: 0, selectedId });
  const wanted = place.selectedId === selectedId ? place.id : selectedId;
  const found = ids.indexOf(wanted ?? '');
  const index = found >= 0 ? found : Math.max(0, Math.min(place.index, ids.length - 1));
  if (place.selectedId !== selectedId || place.index !== index) setPlace({ id: wanted, index, selectedId });

  const activeId = ids[index];
  const setActiveId = (id: string) => setPlace((before) => ({ ...before, id }));

  function move(fromId: string | undefined, { key, shiftKey }: KeyboardEvent): HTMLElement | null {
    const id = idAfterKey(ids, fromId, key);
    if (!id || (id === activeId && id === selectedId)) return null;
    setActiveId(id);
    onNavigate(id, shiftKey);
    const element = document.getElementById(itemElementId(id));
    element?.scrollIntoView({ block: 'nearest' });
    return element;
  }

  return {
    activeId,
    setActiveId,
    /** For an arrow, Home or End on an item. */
    moveWithFocus: (event: KeyboardEvent) => move(activeId, event)?.focus({ preventScroll: true }),
    /** For the same in a field that keeps the focus. While the selected item is not listed, there is no place yet. */
    moveFromField: (event: KeyboardEvent) => void move(ids.includes(selectedId ?? '') ? activeId : undefined, event),
  };
}
