/*
 * Derives the visible rows and groups from the table and three pieces of state: sort, grouping and
 * collapsed groups. Sorting runs first and grouping works on the sorted rows, so a new sort order
 * also reaches the groups. The returned functions change only the state, and the derived values
 * follow on the next render.
 */
import { useMemo, useState } from 'react';
import { toggled } from '../lib/sets.ts';
import { type SortDirection, sortRows } from './column-types.ts';
import { groupRows } from './grouping.ts';
import type { TableBlockData, TableColumn } from './table-data.ts';

export type TableView = ReturnType<typeof useTableView>;

/**
 * Stores how the user has sorted and grouped a table. The table in the text and the same table in the full window share
 * this state.
 */
export function useTableView(table: TableBlockData) {
  const [sort, setSort] = useState<{ column: TableColumn; direction: SortDirection }>();
  const [grouping, setGrouping] = useState<{ column: TableColumn; mode?: string }>();
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(() => new Set());
  const rows = useMemo(() => (sort ? sortRows(table.rows, sort.column, sort.direction) : table.rows), [table, sort]);
  const groups = useMemo(() => grouping && groupRows(rows, grouping.column, grouping.mode), [rows, grouping]);

  const directionOf = ({ key }: TableColumn) => (sort?.column.key === key ? sort.direction : undefined);
  // Without a mode, any grouping by this column matches, so `toggleGrouping(column)` removes it
  // whatever its mode.
  const isGroupedBy = ({ key }: TableColumn, mode?: string) =>
    grouping?.column.key === key && (!mode || grouping.mode === mode);
  // Collapsed keys refer to groups of the previous grouping, so they must not carry over to the
  // next one.
  const regroup = (next: typeof grouping) => {
    setGrouping(next);
    setCollapsed(new Set());
  };

  return {
    rows,
    groups,
    collapsed,
    sort,
    grouping,
    directionOf,
    isGroupedBy,
    toggleSort(column: TableColumn) {
      const direction = directionOf(column);
      // Repeated calls go from ascending to descending to unsorted. Another column starts at
      // ascending.
      setSort(direction === 'desc' ? undefined : { column, direction: direction ? 'desc' : 'asc' });
    },
    toggleGrouping: (column: TableColumn, mode?: string) =>
      regroup(isGroupedBy(column, mode) ? undefined : { column, mode }),
    toggleGroup: (key: string) => setCollapsed(toggled(collapsed, key)),
    clear() {
      setSort(undefined);
      regroup(undefined);
    },
  };
}
