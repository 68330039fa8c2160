/*
 * Keeps the filters of all views of a workspace in one stored record and gives each view an atom
 * for its own entry. Reading turns the entry's plain objects into maps, and writing turns the maps
 * back and replaces that entry while keeping the other views.
 */
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { z } from 'zod';
import { KEYS } from '@/lib/local-storage.ts';
import { sessionFilterKey, type SessionFilter } from '../../shared/navigation.ts';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { storedAtom } from './stored.ts';

export type FilterMode = 'include' | 'exclude';

/** The filters of one view, by status id and by label id. */
export type ViewFilters = Record<'statuses' | 'labels', ReadonlyMap<string, FilterMode>>;

export const NO_FILTERS: ViewFilters = { statuses: new Map(), labels: new Map() };

export const hasChips = ({ statuses, labels }: ViewFilters) => statuses.size + labels.size > 0;

/**
 * The `catch` limits damage to one half of an entry: if `statuses` is malformed, it becomes empty
 * and `labels` survives. Without it, the whole record would fail the check.
 */
const chipsShape = z.record(z.string(), z.enum(['include', 'exclude'])).catch({});

const viewFiltersMapAtom = storedAtom(
  KEYS.viewFilters,
  z.record(z.string(), z.object({ statuses: chipsShape, labels: chipsShape })),
  {},
  windowWorkspaceIdAtom,
);

/**
 * The family returns the same atom for equal key strings, so callers can build a new filter object
 * each time without losing their subscription.
 */
const filtersByViewKey = atomFamily((viewKey: string) =>
  atom(
    (get): ViewFilters => {
      const stored = get(viewFiltersMapAtom)[viewKey];
      if (!stored) return NO_FILTERS;
      return { statuses: new Map(Object.entries(stored.statuses)), labels: new Map(Object.entries(stored.labels)) };
    },
    (_, set, { statuses, labels }: ViewFilters) =>
      set(viewFiltersMapAtom, (views) => ({
        ...views,
        [viewKey]: { statuses: Object.fromEntries(statuses), labels: Object.fromEntries(labels) },
      })),
  ),
);

/** The filters that the user has set in a view. They are stored separately for each workspace. */
export function viewFiltersAtom(filter: SessionFilter) {
  return filtersByViewKey(sessionFilterKey(filter));
}
