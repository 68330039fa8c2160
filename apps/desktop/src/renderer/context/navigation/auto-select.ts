import type { Getter } from 'jotai';
import { z } from 'zod';
import { listedSessions } from '@/atoms/session-filter.ts';
import { sessionMetaMapAtom, windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { skillsAtom, sourcesAtom, workspaceData } from '@/atoms/workspace-data.ts';
import * as storage from '@/lib/local-storage.ts';
import type { NavigationState, SessionsNavigationState } from '../../../shared/navigation.ts';

/**
 * Returns what the window shows when `state` is requested. If no item is selected or the selected session no longer
 * exists, selects the first suitable item. If the list's status was deleted, switches to the list of all sessions. If
 * nothing changes, returns the same object.
 */
export function withSelection(get: Getter, state: NavigationState): NavigationState {
  if (state.navigator === 'sessions') {
    return withSession(get, isOfDeletedStatus(get, state) ? { ...state, filter: { kind: 'allSessions' } } : state);
  }
  if (state.navigator === 'sources' && !state.details) {
    const type = state.filter?.sourceType;
    const first = get(sourcesAtom).find(({ config }) => !type || config.type === type);
    if (first) return { ...state, details: { type: 'source', sourceSlug: first.config.slug } };
  }
  if (state.navigator === 'skills' && !state.details) {
    const [first] = get(skillsAtom);
    if (first) return { ...state, details: { type: 'skill', skillSlug: first.slug } };
  }
  return state;
}

/** Whether the selected item still exists. */
export function isStillThere(get: Getter, state: NavigationState): boolean {
  const details = state.navigator === 'settings' ? null : state.details;
  switch (details?.type) {
    case 'session': {
      const session = get(sessionMetaMapAtom).get(details.sessionId);
      return session !== undefined && !session.hidden;
    }
    case 'source':
      return get(sourcesAtom).some(({ config }) => config.slug === details.sourceSlug);
    case 'skill':
      return get(skillsAtom).some(({ slug }) => slug === details.skillSlug);
    default:
      return true;
  }
}

/**
 * Whether the view lists the sessions of a deleted status. A deleted label does not count, because sessions keep the
 * label and the list stays useful.
 */
function isOfDeletedStatus(get: Getter, { filter }: SessionsNavigationState): boolean {
  if (filter.kind !== 'state') return false;
  const { isLoadedAtom, errorAtom, valueAtom } = workspaceData.statuses;
  const isKnown = get(isLoadedAtom) && get(errorAtom) === null;
  return isKnown && !get(valueAtom).some(({ id }) => id === filter.stateId);
}

/**
 * Keeps the selected session as long as it exists, even if the filter hides it. Otherwise selects the last selected
 * session of the list, or the first one.
 */
function withSession(get: Getter, state: SessionsNavigationState): NavigationState {
  if (state.details && isStillThere(get, state)) return state;
  const listed = listedSessions(get, state.filter);
  const lastId = storage.get(storage.KEYS.lastSelectedSessionId, z.string(), null, get(windowWorkspaceIdAtom));
  const session = listed.find(({ id }) => id === lastId) ?? listed[0];
  if (session) return { ...state, details: { type: 'session', sessionId: session.id } };
  return state.details ? { ...state, details: null } : state;
}
