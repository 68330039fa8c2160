/*
 * Fixes the set of TanStack Table features that the app's tables use and derives the table types
 * from it. `features` is passed to `useTable`, and the exported aliases bind the library's generic
 * types to the same object, so other code only has to name its row type.
 */
import * as engine from '@tanstack/react-table';

interface ColumnMeta {
  /** The column gets all the width that the other columns leave. */
  fillWidth?: boolean;
  /** Cuts off content that does not fit into a cell of the table's body. */
  truncate?: boolean;
  /**
   * A CSS length, which is copied unchanged into the style of the column's cells.
   */
  maxWidth?: string;
}

export const features = engine.tableFeatures({
  columnFilteringFeature: engine.columnFilteringFeature,
  globalFilteringFeature: engine.globalFilteringFeature,
  columnSizingFeature: engine.columnSizingFeature,
  columnResizingFeature: engine.columnResizingFeature,
  rowSortingFeature: engine.rowSortingFeature,
  rowExpandingFeature: engine.rowExpandingFeature,
  rowPaginationFeature: engine.rowPaginationFeature,
  rowSelectionFeature: engine.rowSelectionFeature,
  filteredRowModel: engine.createFilteredRowModel(),
  sortedRowModel: engine.createSortedRowModel(),
  expandedRowModel: engine.createExpandedRowModel(),
  paginatedRowModel: engine.createPaginatedRowModel(),
  filterFns: engine.filterFns,
  sortFns: engine.sortFns,
  columnMeta: engine.metaHelper<ColumnMeta>(),
});

/**
 * Derived from the value, so a feature added above also brings its state and methods into all four
 * types below.
 */
type Features = typeof features;

export type ColumnDef<Data extends engine.RowData> = engine.ColumnDef<Features, Data>;
export type Column<Data extends engine.RowData> = engine.Column<Features, Data>;
export type Row<Data extends engine.RowData> = engine.Row<Features, Data>;
export type TableInstance<Data extends engine.RowData> = engine.Table<Features, Data>;
