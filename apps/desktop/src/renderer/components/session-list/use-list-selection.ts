import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useAtomValue } from 'jotai';
import { useEffect, type KeyboardEvent, type MouseEvent } from 'react';
import { useAction } from '@/actions/index.ts';
import { navigationStateAtom, shownSessionIdAtom } from '@/atoms/navigation.ts';
import { isSearchActiveAtom } from '@/atoms/search.ts';
import { selection, sessionSelectionAtom } from '@/atoms/selection.ts';
import type { SessionMatcher } from '@/atoms/session-filter.ts';
import { getSessionMeta } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { useEscapeInterrupt } from '@/context/escape-interrupt.tsx';
import { useFocusContext } from '@/context/focus.tsx';
import { navigateToSession } from '@/context/navigation/router.ts';
import { useFocusZone } from '@/hooks/keyboard/use-focus-zone.ts';
import { itemElementId, useRovingTabIndex } from '@/hooks/keyboard/use-roving-tab-index.ts';
import { inNextFrame } from '@/lib/in-next-frame.ts';
import { hasOpenOverlay } from '@/lib/overlay-detection.ts';
import { rendererPerf } from '@/lib/perf.ts';

const RIGHT_BUTTON = 2;

/**
 * Selects rows with the mouse and the keyboard. `rowIds` contains only the rows that are drawn. `isListed` returns true
 * for all sessions of the list.
 */
export function useListSelection(rowIds: string[], isListed: SessionMatcher) {
  const { selected, selectedIds } = useAtomValue(sessionSelectionAtom);
  const isMulti = selectedIds.size > 1;
  const isSearchActive = useAtomValue(isSearchActiveAtom);
  const { activeId, setActiveId, onKeyDown, moveFromField } = useRovingTabIndex({
    ids: rowIds,
    selectedId: selected,
    onNavigate: (id) => walkTo(id, open),
    onExtendSelection: (id) => walkTo(id, extendTo),
    onActivate,
  });
  const { focusZone } = useFocusContext();
  const { showEscapeOverlay } = useEscapeInterrupt();
  const zone = useFocusZone({ zoneId: 'session-list', focusFirst: focusList });

  const open = (id: string) => {
    selection.select(id, rowIds.indexOf(id));
    navigateToSession(id);
  };

  // If only one session is selected, it must also be open, because the marked row and the chat must always match.
  useEffect(() => {
    const { selected: only, selectedIds: all } = store.get(sessionSelectionAtom);
    const shown = store.get(shownSessionIdAtom);
    if (store.get(navigationStateAtom).navigator !== 'sessions' || all.size > 1 || only === shown) return;
    if (only) open(only);
    // If nothing is selected any more, the open session is selected.
    else if (shown) selection.select(shown, rowIds.indexOf(shown));
  });

  // Scrolls to the selected row, also after a link has opened the session, or after a search has ended. During a
  // search, the list starts with the best result instead.
  const isInList = !isSearchActive && selected !== null && rowIds.includes(selected);
  useEffect(() => {
    if (!isInList) return undefined;
    return inNextFrame(() => document.getElementById(itemElementId(selected))?.scrollIntoView({ block: 'nearest' }));
  }, [selected, isInList]);

  // Removes hidden sessions from the selection, because batch actions must not change what the user cannot see.
  useEffect(() => {
    if (!isMulti) return;
    const hidden = [...selectedIds].filter((id) => {
      const session = getSessionMeta(id);
      return !session || !isListed(session);
    });
    if (hidden.length > 0) selection.removeFromSelection(hidden);
  });

  useAction('sessionList.selectAll', () => selection.selectAll(rowIds), {
    enabled: () => zone.zoneRef.current?.contains(document.activeElement) ?? false,
  });
  useAction('sessionList.clearSelection', selection.clearMultiSelect, {
    enabled: () => isMulti && !showEscapeOverlay && !hasOpenOverlay(),
  });

  function onPress(id: string, event: MouseEvent): void {
    const index = rowIds.indexOf(id);
    focusZone('session-list', { intent: 'click' });
    if (event.button === RIGHT_BUTTON) {
      if (isMulti && !selectedIds.has(id)) selection.toggle(id, index);
    } else if (event.metaKey || event.ctrlKey || event.shiftKey) {
      event.preventDefault(); // keeps the focus where it is
      if (event.metaKey || event.ctrlKey) selection.toggle(id, index);
      else extendTo(id);
    } else {
      rendererPerf.startSessionSwitch(id);
      open(id);
    }
  }

  function walkTo(id: string, choose: (id: string) => void): void {
    focusZone('session-list', { intent: 'keyboard', moveFocus: false }); // otherwise, the chat that opens would take the focus
    choose(id);
  }

  function extendTo(id: string): void {
    selection.selectRange(rowIds.indexOf(id), rowIds);
  }

  const toChat = () => focusZone('chat', { intent: 'keyboard' });

  function onActivate(id: string): void {
    if (!isMulti && id !== selected) open(id);
    toChat();
  }

  const onRowKeyDown = keyHandler(
    { ArrowLeft: () => focusZone('sidebar', { intent: 'keyboard' }), ArrowRight: toChat },
    onKeyDown,
  );

  const onFieldKeyDown = keyHandler({
    ArrowDown: moveFromField,
    ArrowUp: moveFromField,
    Enter: toChat,
    Escape: ({ currentTarget }) => currentTarget.blur(),
  });

  // If the focused row has disappeared, the row in its place gets the focus.
  useEffect(() => {
    if (zone.isFocused && !isSearchActive && document.activeElement === document.body) focusList();
  }, [activeId, zone.isFocused, isSearchActive]);

  return { zoneRef: zone.zoneRef, activeId, selected, selectedIds, setActiveId, onPress, onRowKeyDown, onFieldKeyDown };
}

/** Focuses the search field if it is open. Otherwise, it focuses the active row, or the button of the empty list. */
function focusList(): void {
  const list = document.querySelector('[data-focus-zone="session-list"]');
  list
    ?.querySelector<HTMLElement>('input, [role="gridcell"][tabindex="0"], [data-slot="empty"] button')
    ?.focus({ preventScroll: true });
}

type KeyHandler = (event: KeyboardEvent<HTMLElement>) => void;

function keyHandler(keys: Record<string, KeyHandler>, onOtherKey?: KeyHandler): KeyHandler {
  return (event) => {
    const action = isComposing(event) ? undefined : keys[event.key];
    if (!action) return onOtherKey?.(event);
    event.preventDefault();
    event.stopPropagation();
    action(event);
  };
}
