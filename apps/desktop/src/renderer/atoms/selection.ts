/*
 * Holds one selection state in a single atom and derives the selected id, the id set and the
 * multi-select flag from it, so the three cannot disagree. Writes go through `change`, which hands
 * a pure step from `multi-select.ts` to the store.
 */
import { atom } from 'jotai';
import * as steps from '@/lib/multi-select.ts';
import { store } from './store.ts';

export const sessionSelectionAtom = atom(steps.createInitialState());

export const selectedSessionIdAtom = atom((get) => get(sessionSelectionAtom).selected);
export const selectedIdsAtom = atom((get) => get(sessionSelectionAtom).selectedIds);
export const isMultiSelectActiveAtom = atom((get) => steps.isMultiSelectActive(get(sessionSelectionAtom)));

/**
 * The store calls the step with the current state, so two changes in a row build on each other and
 * not on a stale copy.
 */
const change = (step: (state: steps.MultiSelectState) => steps.MultiSelectState) =>
  store.set(sessionSelectionAtom, step);

/**
 * These functions only change the selection in the list, not the view. `items` are the ids of the visible list, in
 * order.
 */
export const selection = {
  // Ignores the previous state, as `selectAll` and `reset` do. Callers that do not know the row's
  // position get -1.
  select: (id: string, index = -1) => change(() => steps.singleSelect(id, index)),
  toggle: (id: string, index: number) => change((state) => steps.toggleSelect(state, id, index)),
  selectRange: (toIndex: number, items: readonly string[]) =>
    change((state) => steps.rangeSelect(state, toIndex, items)),
  selectAll: (items: readonly string[]) => change(() => steps.selectAll(items)),
  clearMultiSelect: () => change(steps.clearMultiSelect),
  removeFromSelection: (ids: readonly string[]) => change((state) => steps.removeFromSelection(state, ids)),
  reset: () => change(steps.createInitialState),
};
