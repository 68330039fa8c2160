import { atom } from 'jotai';
import { DEFAULT_NAVIGATION_STATE, type SessionFilter } from '../../shared/navigation.ts';
import { isMultiSelectActiveAtom } from './selection.ts';

/** Do not set this atom directly, but call `navigate`, which also updates the address, the history and the selection. */
export const navigationStateAtom = atom(DEFAULT_NAVIGATION_STATE);

const ALL_SESSIONS: SessionFilter = { kind: 'allSessions' };

/** The filter of the session list. If the window shows no session list, the filter is "all sessions". */
export const sessionFilterAtom = atom((get) => {
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' ? state.filter : ALL_SESSIONS;
});

/** Whether the window has the focus. The main process sends this when the page has loaded, and after each change. */
export const hasFocusAtom = atom(false);

/**
 * The session whose chat is visible. This can differ from the selected session, which stays selected in other views.
 */
export const shownSessionIdAtom = atom((get) => {
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' && !get(isMultiSelectActiveAtom) ? (state.details?.sessionId ?? null) : null;
});
