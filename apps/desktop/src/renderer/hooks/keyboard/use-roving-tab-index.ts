import { useState, type KeyboardEvent } from 'react';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';

/** The arrow keys that move in a list, with their direction. */
const ARROWS: Record<'vertical' | 'horizontal' | 'both', Partial<Record<string, number>>> = {
  vertical: { ArrowDown: 1, ArrowUp: -1 },
  horizontal: { ArrowRight: 1, ArrowLeft: -1 },
  both: { ArrowDown: 1, ArrowUp: -1, ArrowRight: 1, ArrowLeft: -1 },
};

interface Walk {
  orientation?: keyof typeof ARROWS;
  /** Whether moving past one end leads to the other end. */
  wrap?: boolean;
}

export interface RovingOptions extends Walk {
  /** In the order in which they are drawn. */
  ids: string[];
  selectedId: string | null;
  /** The index to start from if the selected item is not in the list. */
  initialIndex?: number;
  enabled?: boolean;
  /** Whether the keyboard focus moves to the active item. */
  moveFocus?: boolean;
  /** Called when a key has moved to the item. */
  onNavigate?: (id: string) => void;
  /** Called instead of `onNavigate` if Shift is pressed. */
  onExtendSelection?: (id: string) => void;
  /** Called for Enter and Space. */
  onActivate?: (id: string) => void;
  /** Called for Delete and Backspace. */
  onDelete?: (id: string) => void;
  /** Called for the menu key and Shift+F10. */
  onContextMenu?: (id: string, element: HTMLElement) => void;
}

export const itemElementId = (id: string) => `item-${id}`;

/**
 * Returns the item to which a key moves, or undefined for other keys. If `fromId` is not listed, arrows move to an end
 * of the list.
 */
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
 * Manages the active item of a list, which is the only one that Tab reaches. A new selection also becomes the active
 * item. When the active item is removed, the item that is now at its index becomes active.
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

  /** Returns whether the key moves in the list. */
  function move(fromId: string | undefined, { key, shiftKey }: KeyboardEvent, takesFocus: boolean): boolean {
    // Does not wrap while a range is extended, because the range would then include nearly the whole list.
    const id = idAfterKey(ids, fromId, key, shiftKey ? { ...options, wrap: false } : options);
    if (!id) return false;
    if (id === activeId && id === selectedId) return true;
    setActiveId(id);
    (shiftKey ? onExtendSelection : onNavigate)?.(id);
    elementOf(id)?.scrollIntoView({ block: 'nearest' });
    if (takesFocus) elementOf(id)?.focus({ preventScroll: true });
    return true;
  }

  /** Returns whether the key runs a command on the item. */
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
    /** For the `onKeyDown` of the items. Ignores keys that the list does not use. */
    onKeyDown: (event: KeyboardEvent) => {
      if (isComposing(event) || !enabled || !activeId) return;
      if (!move(activeId, event, moveFocus) && !actOn(activeId, event)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    /** For the arrow keys in a text field that keeps the focus. Starts at an end if the selected item is not listed. */
    moveFromField: (event: KeyboardEvent) => {
      if (enabled) move(ids.includes(selectedId ?? '') ? activeId : undefined, event, false);
    },
  };
}

function elementOf(id: string): HTMLElement | null {
  return document.getElementById(itemElementId(id));
}
