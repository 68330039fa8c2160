import { atom } from 'jotai';
import { z } from 'zod';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { selection } from '@/atoms/selection.ts';
import { sessionsLoadedAtom, windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { writeAddress } from '@/lib/address.ts';
import * as storage from '@/lib/local-storage.ts';
import { DEFAULT_NAVIGATION_STATE, type NavigationState } from '../../../shared/navigation.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../../shared/route-parser.ts';
import { type SettingsSubpage, VALID_SETTINGS_SUBPAGES } from '../../../shared/settings-pages.ts';
import { isStillThere, withSelection } from './auto-select.ts';
import { EMPTY_HISTORY, pushEntry, replaceEntry, step } from './history.ts';

export const historyAtom = atom(EMPTY_HISTORY);

/**
 * The state to show instead of the current one, if a change of the sessions, statuses, sources or skills requires
 * another selection. Null if the current state can stay.
 */
const correctionAtom = atom((get) => {
  const state = get(navigationStateAtom);
  const wanted = get(sessionsLoadedAtom) ? withSelection(get, state) : state;
  return wanted === state ? null : wanted;
});

/**
 * Shows a view, and updates the selection, the address and the history. The right sidebar stays as it is, unless
 * `wanted` changes it.
 */
export function showView(wanted: NavigationState, record = pushEntry): void {
  const { rightSidebar } = store.get(navigationStateAtom);
  const state = withSelection(store.get, rightSidebar ? { rightSidebar, ...wanted } : wanted);
  store.set(historyAtom, (history) => record(history, buildRouteFromNavigationState(state)));
  store.set(navigationStateAtom, state);
  writeAddress(state);
  if (state.navigator === 'settings') storage.set(storage.KEYS.lastSettingsSubpage, state.subpage);
  if (state.navigator !== 'sessions') return;
  if (!state.details) return selection.reset();
  selection.select(state.details.sessionId);
  storage.set(storage.KEYS.lastSelectedSessionId, state.details.sessionId, store.get(windowWorkspaceIdAtom));
}

export const goBack = () => move(-1);
export const goForward = () => move(1);

export function lastSettingsSubpage(): SettingsSubpage {
  return storage.get(storage.KEYS.lastSettingsSubpage, z.enum(VALID_SETTINGS_SUBPAGES), 'app' as const);
}

/** Selects another item when the selected one is deleted, and the first item when an empty list gets one. */
export function keepSomethingSelected(): () => void {
  return store.sub(correctionAtom, () => {
    const state = store.get(correctionAtom);
    if (state) showView(state, replaceEntry);
  });
}

/** Call this when the window has switched to another workspace. */
export function forgetViews(): void {
  store.set(historyAtom, EMPTY_HISTORY);
  store.set(navigationStateAtom, DEFAULT_NAVIGATION_STATE);
  writeAddress(DEFAULT_NAVIGATION_STATE);
}

function move(direction: -1 | 1): void {
  const before = store.get(historyAtom);
  const history = step(before, direction, (route) => {
    const state = parseRouteToNavigationState(route);
    return state !== null && isStillThere(store.get, state);
  });
  store.set(historyAtom, history);
  const route = history.entries[history.position];
  const state = route && route !== before.entries[before.position] && parseRouteToNavigationState(route);
  if (state) showView(state, replaceEntry);
}
