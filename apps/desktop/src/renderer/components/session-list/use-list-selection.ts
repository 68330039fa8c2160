import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useAtomValue } from 'jotai';
import { useEffect, useState, type KeyboardEvent, type MouseEvent } from 'react';
import { useAction } from '@/actions/index.ts';
import { navigationStateAtom, shownSessionIdAtom } from '@/atoms/navigation.ts';
import { isSearchActiveAtom } from '@/atoms/search.ts';
import { selection, sessionSelectionAtom } from '@/atoms/selection.ts';
import type { SessionMatcher } from '@/atoms/session-filter.ts';
import { getSessionMeta } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { useEscapeInterrupt } from '@/context/escape-interrupt.tsx';
import { useFocusContext } from '@/context/focus.tsx';
import { useFocusZone } from '@/hooks/keyboard/use-focus-zone.ts';
import { navigate } from '@/lib/navigate.ts';
import { hasOpenOverlay } from '@/lib/overlay-detection.ts';
import { rendererPerf } from '@/lib/perf.ts';
import type { SessionFilter } from '../../../shared/navigation.ts';
import { buildSessionsRoute } from '../../../shared/route-parser.ts';

export const rowElementId = (sessionId: string) => `item-${sessionId}`;

const RIGHT_BUTTON = 2;

/** Selects among the drawn rows, by mouse and by keyboard. `isListed` also admits those that are not drawn yet. */
export function useListSelection(filter: SessionFilter, rowIds: string[], isListed: SessionMatcher) {
  const { selected, selectedIds } = useAtomValue(sessionSelectionAtom);
  const isMulti = selectedIds.size > 1;
  const isSearchActive = useAtomValue(isSearchActiveAtom);
  const [activeId, setActiveId] = useActiveRow(rowIds, selected);
  const { focusZone } = useFocusContext();
  const { showEscapeOverlay } = useEscapeInterrupt();
  const zone = useFocusZone({ zoneId: 'session-list', focusFirst: focusList });

  const open = (id: string) => {
    selection.select(id, rowIds.indexOf(id));
    navigate(buildSessionsRoute(filter, id));
  };

  // A session that is selected alone is open, however it came to that: the marked row and the chat must not differ.
  useEffect(() => {
    const { selected: only, selectedIds: all } = store.get(sessionSelectionAtom);
    const { navigator } = store.get(navigationStateAtom);
    if (only && all.size === 1 && navigator === 'sessions' && only !== store.get(shownSessionIdAtom)) open(only);
  });

  // What the batch does must not reach a session that the user cannot see.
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
      event.preventDefault(); // the focus stays where it is
      if (event.metaKey || event.ctrlKey) selection.toggle(id, index);
      else selection.selectRange(index, rowIds);
    } else {
      rendererPerf.startSessionSwitch(id);
      open(id);
    }
  }

  function moveTo(index: number, isExtending: boolean, movesFocus: boolean): void {
    const id = rowIds.at(index % rowIds.length);
    if (!id || (id === activeId && id === selected)) return;
    focusZone('session-list', { intent: 'keyboard', moveFocus: false }); // or the chat that opens would take the keys
    setActiveId(id);
    if (isExtending) selection.selectRange(rowIds.indexOf(id), rowIds);
    else open(id);
    const row = document.getElementById(rowElementId(id));
    if (movesFocus) row?.focus({ preventScroll: true });
    row?.scrollIntoView({ block: 'nearest' });
  }

  const activeIndex = rowIds.indexOf(activeId ?? '');
  const toChat = () => focusZone('chat', { intent: 'keyboard' });

  const onRowKeyDown = keyHandler({
    ArrowDown: ({ shiftKey }) => moveTo(activeIndex + 1, shiftKey, true),
    ArrowUp: ({ shiftKey }) => moveTo(activeIndex - 1, shiftKey, true),
    Home: ({ shiftKey }) => moveTo(0, shiftKey, true),
    End: ({ shiftKey }) => moveTo(-1, shiftKey, true),
    ArrowLeft: () => focusZone('sidebar', { intent: 'keyboard' }),
    ArrowRight: toChat,
    Enter: activate,
    ' ': activate,
  });

  function activate(): void {
    if (!isMulti && activeId && activeId !== selected) open(activeId);
    toChat();
  }

  // While the open session is not among the results, the first arrow leads to the first or the last of them.
  const fromField = rowIds.includes(selected ?? '') ? activeIndex : undefined;
  const onFieldKeyDown = keyHandler({
    ArrowDown: ({ shiftKey }) => moveTo((fromField ?? -1) + 1, shiftKey, false),
    ArrowUp: ({ shiftKey }) => moveTo((fromField ?? 0) - 1, shiftKey, false),
    Enter: toChat,
    Escape: ({ currentTarget }) => currentTarget.blur(),
  });

  // When the row that had the focus is gone, the keyboard goes on from the one in its place.
  useEffect(() => {
    if (zone.isFocused && !isSearchActive && document.activeElement === document.body) focusList();
  }, [activeId, zone.isFocused, isSearchActive]);

  return { zoneRef: zone.zoneRef, activeId, selected, selectedIds, setActiveId, onPress, onRowKeyDown, onFieldKeyDown };
}

/** The keyboard's place. It stays with its session when the rows change their order, and follows the selection. */
function useActiveRow(rowIds: string[], selected: string | null) {
  const [place, setPlace] = useState({ id: selected, index: 0, selected });
  const wanted = place.selected === selected ? place.id : selected;
  const found = rowIds.indexOf(wanted ?? '');
  const index = found >= 0 ? found : Math.max(0, Math.min(place.index, rowIds.length - 1));
  if (place.selected !== selected || place.index !== index) setPlace({ id: wanted, index, selected });
  return [rowIds[index], (id: string) => setPlace((before) => ({ ...before, id }))] as const;
}

/** The search field while there is one, else the active row, else the button of the empty list. */
function focusList(): void {
  const list = document.querySelector('[data-focus-zone="session-list"]');
  list
    ?.querySelector<HTMLElement>('input, [role="option"][tabindex="0"], [data-slot="empty"] button')
    ?.focus({ preventScroll: true });
}

function keyHandler(keys: Record<string, (event: KeyboardEvent<HTMLElement>) => void>) {
  return (event: KeyboardEvent<HTMLElement>) => {
    const action = isComposing(event) ? undefined : keys[event.key];
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action(event);
  };
}
