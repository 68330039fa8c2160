import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useState, type KeyboardEvent } from 'react';

/** The arrow keys that move in a list. 1 means to the next item, and -1 to the previous one. */
const ARROWS: Record<'vertical' | 'horizontal' | 'both', Partial<Record<string, number>>> = {
  vertical: { ArrowDown: 1, ArrowUp: -1 },
  horizontal: { ArrowRight: 1, ArrowLeft: -1 },
  both: { ArrowDown: 1, ArrowUp: -1, ArrowRight: 1, ArrowLeft: -1 },
};

interface Walk {
  orientation?: keyof typeof ARROWS;
  /** Whether an arrow key moves from the last item to the first one, and back. */
  wrap?: boolean;
}

export interface RovingOptions extends Walk {
  /** The ids of all items, in the order in which the list shows them. */
  ids: string[];
  selectedId: string | null;
  /** If the selected item is not in the list, the item with this index is active at first. */
  initialIndex?: number;
  enabled?: boolean;
  /** Whether the keyboard focus moves to the active item. */
  moveFocus?: boolean;
  /** Called with the new active item when the user has moved to it with a key. */
  onNavigate?: (id: string) => void;
  /** Called instead of `onNavigate` if the user holds Shift to extend the selection. */
  onExtendSelection?: (id: string) => void;
  /** Called when the user presses Enter or Space on the item. */
  onActivate?: (id: string) => void;
  /** Called when the user presses Delete or Backspace on the item. */
  onDelete?: (id: string) => void;
  /** Called when the user presses the menu key or Shift+F10 on the item. */
  onContextMenu?: (id: string, element: HTMLElement) => void;
}

export const itemElementId = (id: string) => `item-${id}`;

/**
 * Returns the item to which a key moves, or undefined for a key that does not move. If `fromId` is not in the list, an
 * arrow key moves to the first or last item.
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
 * Manages the active item of a list. Only this item can be reached with Tab, and keys move from it to others. When
 * another item is selected, it becomes active too. When the active item is removed, the item that takes its index
 * becomes active.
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

  /** Moves the active item with an arrow key, Home or End. Returns false for other keys. */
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

  /** Runs the command that the key has for this item. Returns false if the key has none. */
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
    /** Pass this to the items as `onKeyDown`. It ignores keys that the list does not use. */
    onKeyDown: (event: KeyboardEvent) => {
      if (isComposing(event) || !enabled || !activeId) return;
      if (!move(activeId, event, moveFocus) && !actOn(activeId, event)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    /**
     * Moves in the list with the arrow keys while a text field keeps the focus. If the selected item is not in the
     * list, the first key moves to the first or last item.
     */
    moveFromField: (event: KeyboardEvent) => {
      if (enabled) move(ids.includes(selectedId ?? '') ? activeId : undefined, event, false);
    },
  };
}

function elementOf(id: string): HTMLElement | null {
  return document.getElementById(itemElementId(id));
}
