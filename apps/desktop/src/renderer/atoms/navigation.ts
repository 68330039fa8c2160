import { atom } from 'jotai';
import { DEFAULT_NAVIGATION_STATE, type SessionFilter } from '../../shared/navigation.ts';
import { isMultiSelectActiveAtom } from './selection.ts';

/** Only for reading. `navigate` changes it, and keeps address, history and selection in step. */
export const navigationStateAtom = atom(DEFAULT_NAVIGATION_STATE);

const ALL_SESSIONS: SessionFilter = { kind: 'allSessions' };

/** Which sessions the list shows. While another list is shown, all of them. */
export const sessionFilterAtom = atom((get) => {
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' ? state.filter : ALL_SESSIONS;
});

/** The main process tells this when the page has loaded, and at each change. */
export const hasFocusAtom = atom(false);

/** The session whose chat is on the screen. A session stays selected after its chat has gone. */
export const shownSessionIdAtom = atom((get) => {
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' && !get(isMultiSelectActiveAtom) ? (state.details?.sessionId ?? null) : null;
});
