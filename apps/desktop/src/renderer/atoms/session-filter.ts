import type { LabelConfig, ViewConfig } from '@zorva-agent/core';
import { extractLabelId, getDescendantIds } from '@zorva-agent/shared/labels';
import { atom, type Getter } from 'jotai';
import type { SessionFilter } from '../../shared/navigation.ts';
import { sessionMetaMapAtom, windowWorkspaceIdAtom, type SessionMeta } from './sessions.ts';
import { viewFiltersAtom, type FilterMode, type ViewFilters } from './view-filters.ts';
import { evaluateViewsAtom, labelsAtom } from './workspace-data.ts';

// Decides which sessions a view shows. The session list, the counts in the sidebar, the search and the automatic
// selection all use this module.

/**
 * Stands for any label or any view in a filter. For example, `{ kind: 'label', labelId: ANY_ID }` matches every session
 * that has a label.
 */
export const ANY_ID = '__all__';

export type SessionMatcher = (session: SessionMeta) => boolean;

export interface FilterMatchOptions {
  chips?: ViewFilters;
  labels?: LabelConfig[];
  evaluateViews?: (session: SessionMeta) => ViewConfig[];
}

/** The visible sessions of the window's workspace, including archived ones, the newest first. */
export const workspaceSessionMetasAtom = atom((get) => {
  const workspaceId = get(windowWorkspaceIdAtom);
  return [...get(sessionMetaMapAtom).values()]
    .filter((session) => session.workspaceId === workspaceId && !session.hidden)
    .toSorted((a, b) => (b.lastMessageAt ?? 0) - (a.lastMessageAt ?? 0));
});

/** Contains a function like `createSessionMatcher` that already knows the labels and views of the workspace. */
export const sessionMatcherAtom = atom((get) => {
  const options = { labels: get(labelsAtom), evaluateViews: get(evaluateViewsAtom) };
  return (filter: SessionFilter | undefined, chips?: ViewFilters) =>
    createSessionMatcher(filter, { ...options, chips });
});

/** The sessions of a view that match the filters set by the user. */
export function listedSessions(get: Getter, filter: SessionFilter): SessionMeta[] {
  return get(workspaceSessionMetasAtom).filter(get(sessionMatcherAtom)(filter, get(viewFiltersAtom(filter))));
}

export function getSessionSessionStatus({ sessionStatus }: Pick<SessionMeta, 'sessionStatus'>): string {
  return sessionStatus || 'todo';
}

/**
 * Returns a function that checks whether a session matches the filter. Reads the label tree only once, and not for each
 * session.
 */
export function createSessionMatcher(
  filter: SessionFilter | undefined,
  { chips, labels = [], evaluateViews }: FilterMatchOptions = {},
): SessionMatcher {
  const checks = [
    ...chipChecks(chips?.statuses, (ids) => (session) => ids.includes(getSessionSessionStatus(session))),
    ...chipChecks(chips?.labels, (ids) => carriesOneOf(ids, labels)),
  ];
  if (filter) {
    const isArchive = filter.kind === 'archived';
    checks.push(({ isArchived = false }) => isArchived === isArchive, viewCheck(filter, labels, evaluateViews));
  }
  return (session) => checks.every((check) => check(session));
}

function chipChecks(
  chips: ReadonlyMap<string, FilterMode> | undefined,
  hasOneOf: (ids: string[]) => SessionMatcher,
): SessionMatcher[] {
  return (['exclude', 'include'] as const).flatMap((mode) => {
    const ids = [...(chips ?? [])].filter((chip) => chip[1] === mode).map(([id]) => id);
    if (ids.length === 0) return [];
    const has = hasOneOf(ids);
    return mode === 'include' ? has : (session: SessionMeta) => !has(session);
  });
}

function viewCheck(
  filter: SessionFilter,
  labels: LabelConfig[],
  evaluateViews: FilterMatchOptions['evaluateViews'],
): SessionMatcher {
  switch (filter.kind) {
    case 'flagged':
      return ({ isFlagged }) => isFlagged === true;
    case 'state':
      return (session) => getSessionSessionStatus(session) === filter.stateId;
    case 'label':
      if (filter.labelId === ANY_ID) return (session) => Boolean(session.labels?.length);
      return carriesOneOf([filter.labelId], labels);
    case 'view':
      return (session) =>
        evaluateViews?.(session).some(({ id }) => filter.viewId === ANY_ID || id === filter.viewId) ?? true;
    default:
      return () => true;
  }
}

/** Matches sessions that have one of the labels, or a label below one of them in the label tree. */
function carriesOneOf(labelIds: string[], labels: LabelConfig[]): SessionMatcher {
  const ids = new Set(labelIds.flatMap((id) => [id, ...getDescendantIds(labels, id)]));
  return (session) => session.labels?.some((entry) => ids.has(extractLabelId(entry))) ?? false;
}
