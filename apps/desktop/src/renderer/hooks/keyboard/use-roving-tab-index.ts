import { useState, type KeyboardEvent } from 'react';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';

/** By which arrows a list is walked: a step forward or back. */
const ARROWS: Record<'vertical' | 'horizontal' | 'both', Partial<Record<string, number>>> = {
  vertical: { ArrowDown: 1, ArrowUp: -1 },
  horizontal: { ArrowRight: 1, ArrowLeft: -1 },
  both: { ArrowDown: 1, ArrowUp: -1, ArrowRight: 1, ArrowLeft: -1 },
};

interface Walk {
  orientation?: keyof typeof ARROWS;
  /** A step past an end leads to the other end. */
  wrap?: boolean;
}

export interface RovingOptions extends Walk {
  /** In the order in which they are drawn. */
  ids: string[];
  selectedId: string | null;
  /** The place to start from while the selected item is not listed. */
  initialIndex?: number;
  enabled?: boolean;
  /** The focus goes along with the place. */
  moveFocus?: boolean;
  /** A key has led to the item. */
  onNavigate?: (id: string) => void;
  /** The same with Shift, in place of `onNavigate`. */
  onExtendSelection?: (id: string) => void;
  /** Enter or Space. */
  onActivate?: (id: string) => void;
  /** Delete or Backspace. */
  onDelete?: (id: string) => void;
  /** The menu key or Shift+F10. */
  onContextMenu?: (id: string, element: HTMLElement) => void;
}

export const itemElementId = (id: string) => `item-${id}`;

/** Where a key leads, if it is one that moves. Without a place to start from, the arrows lead to the list's ends. */
export function idAfterKey(
  ids: string[],
  fromId: string | undefined,
  key: string,
  { orientation = 'vertical', wrap = true }: Walk = {},
): string | undefined {
  if (key === 'Home') return ids[0];
  if (key === 'End') return ids.at(-1);
  const step = ARROWS[orientation][key];
  if (!step) return undefined;
  const from = ids.indexOf(fromId ?? '');
  if (from < 0) return ids.at(step > 0 ? 0 : -1);
  return wrap ? ids.at((from + step) % ids.length) : (ids[from + step] ?? fromId);
}

/**
 * The keyboard's place in a list: the one item that Tab reaches. It stays with its item when the order changes, passes
 * to the one that takes the place of an item that has gone, and follows the selection.
 */
export function useRovingTabIndex(options: RovingOptions) {
  const { ids, selectedId, initialIndex = 0, enabled = true, moveFocus = true } = options;
  const { onNavigate, onExtendSelection = onNavigate, onActivate, onDelete, onContextMenu } = options;
  const [place, setPlace] = useState({ id: selectedId, index: initialIndex, selectedId });
  const wanted = place.selectedId === selectedId ? place.id : selectedId;
  const found = ids.indexOf(wanted ?? '');
  const index = found >= 0 ? found : Math.max(0, Math.min(place.index, ids.length - 1));
  if (place.selectedId !== selectedId || place.index !== index) setPlace({ id: wanted, index, selectedId });

  const activeId = ids[index];
  const setActiveId = (id: string) => setPlace((before) => ({ ...before, id }));

  /** True when the key is one that moves. */
  function move(fromId: string | undefined, { key, shiftKey }: KeyboardEvent, takesFocus: boolean): boolean {
    // A range that went on from the other end would take in nearly the whole list.
    const id = idAfterKey(ids, fromId, key, shiftKey ? { ...options, wrap: false } : options);
    if (!id) return false;
    if (id === activeId && id === selectedId) return true;
    setActiveId(id);
    (shiftKey ? onExtendSelection : onNavigate)?.(id);
    elementOf(id)?.scrollIntoView({ block: 'nearest' });
    if (takesFocus) elementOf(id)?.focus({ preventScroll: true });
    return true;
  }

  /** True when the key is one that acts on the item. */
  function actOn(id: string, { key, shiftKey }: KeyboardEvent): boolean {
    if (key === 'Enter' || key === ' ') onActivate?.(id);
    else if (onDelete && (key === 'Delete' || key === 'Backspace')) onDelete(id);
    else if (onContextMenu && (key === 'ContextMenu' || (key === 'F10' && shiftKey))) {
      const element = elementOf(id);
      if (element) onContextMenu(id, element);
    } else return false;
    return true;
  }

  return {
    activeId,
    setActiveId,
    /** For the keys on an item. Those that are not the list's pass on. */
    onKeyDown: (event: KeyboardEvent) => {
      if (isComposing(event) || !enabled || !activeId) return;
      if (!move(activeId, event, moveFocus) && !actOn(activeId, event)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    /** For an arrow in a field that keeps the focus. While the selected item is not listed, there is no place yet. */
    moveFromField: (event: KeyboardEvent) => {
      if (enabled) move(ids.includes(selectedId ?? '') ? activeId : undefined, event, false);
    },
  };
}

function elementOf(id: string): HTMLElement | null {
  return document.getElementById(itemElementId(id));
}
