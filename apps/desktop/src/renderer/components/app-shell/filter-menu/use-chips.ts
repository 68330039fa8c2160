import type { LabelConfig } from '@zorva-agent/core';
import { useAtom } from 'jotai';
import { NO_FILTERS, viewFiltersAtom, type FilterMode } from '@/atoms/view-filters.ts';
import type { SessionFilter } from '../../../../shared/navigation.ts';

/** A status or a label that a view can be filtered by. */
export type FilterTarget = { id: string; name: string } & (
  | { kind: 'statuses' }
  | { kind: 'labels'; label: LabelConfig; parentPath?: string }
);

export type Chips = ReturnType<typeof useChips>;

export const statusTarget = ({ id, label }: { id: string; label: string }): FilterTarget => ({
  kind: 'statuses',
  id,
  name: label,
});

export const labelTarget = (label: LabelConfig, parentPath?: string): FilterTarget => ({
  kind: 'labels',
  id: label.id,
  name: label.name,
  label,
  parentPath,
});

/** Returns the filters of a view, and functions that change them. */
export function useChips(filter: SessionFilter) {
  const [filters, setFilters] = useAtom(viewFiltersAtom(filter));

  /**
   * Whether the view itself shows only sessions with this status or label. The menu then shows the filter as active,
   * but cannot change it.
   */
  const isPinned = ({ kind, id }: FilterTarget) =>
    kind === 'statuses'
      ? filter.kind === 'state' && filter.stateId === id
      : filter.kind === 'label' && filter.labelId === id;

  const modeOf = (target: FilterTarget) => (isPinned(target) ? undefined : filters[target.kind].get(target.id));

  function setMode(target: FilterTarget, mode: FilterMode | undefined): void {
    if (isPinned(target)) return;
    const modes = new Map(filters[target.kind]);
    if (mode) modes.set(target.id, mode);
    else modes.delete(target.id);
    setFilters({ ...filters, [target.kind]: modes });
  }

  return {
    filters,
    isFlagPinned: filter.kind === 'flagged',
    isPinned,
    modeOf,
    setMode,
    toggle: (target: FilterTarget) => setMode(target, modeOf(target) ? undefined : 'include'),
    clear: () => setFilters(NO_FILTERS),
  };
}
