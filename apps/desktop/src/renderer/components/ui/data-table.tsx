/*
 * Renders a table with optional filtering, sorting, resizable columns, pages and nested rows.
 * `useDataTable` creates the TanStack table and copies the filter props into its state after
 * rendering, while `DataTable` reads the resulting rows and draws them. Sorting starts in the
 * column definitions, where a caller can use `SortableHeader` as the header. A caller that needs
 * more control receives the table itself through `onTableReady`.
 */
import { type RowData, useTable } from '@tanstack/react-table';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type CSSProperties, type ReactNode, type SyntheticEvent, useEffect, useEffectEvent } from 'react';
import { Button } from './button.tsx';
import { type Column, type ColumnDef, features, type Row, type TableInstance } from './data-table-features.ts';
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from './table.tsx';

export type { Column, ColumnDef, Row, TableInstance };

export interface DataTableProps<Data extends RowData> {
  columns: ColumnDef<Data>[];
  data: Data[];
  /** The search text for all columns. The table itself has no search field. */
  globalFilter?: string;
  /**
   * The id of the single column that `filterValue` applies to. Without it, `filterValue` sets no
   * column filter.
   */
  filterColumn?: string;
  filterValue?: string;
  className?: string;
  emptyContent?: ReactNode;
  /**
   * Called after the first render and again whenever the callback itself changes, so a function
   * created anew on every render is called after each one.
   */
  onTableReady?: (table: TableInstance<Data>) => void;
  noBorder?: boolean;
  noWrapper?: boolean;
  /**
   * Without this, all rows are shown and `pageSize` does not limit them.
   */
  pagination?: boolean;
  pageSize?: number;
  /** Makes the table a tree. One of the caller's cells must contain the button that opens a row. */
  getSubRows?: (row: Data) => Data[] | undefined;
  /**
   * Only matters together with `getSubRows`. Parents start open unless this is false.
   */
  defaultExpanded?: boolean;
}

export function DataTable<Data extends RowData>(props: DataTableProps<Data>) {
  const { columns, className, emptyContent, noBorder, noWrapper, pagination } = props;
  const table = useDataTable(props);
  const { rows } = table.getRowModel();

  // Header and body cells both take their style from here, so they agree on the width. For
  // example, a column with a `minSize` of 80 has no fixed width at first, only a minimum of 80
  // pixels. Once it is dragged to 150, both its width and its minimum are 150, so the browser
  // cannot squeeze it below the chosen size.
  function widthOf(column: Column<Data>): CSSProperties {
    const { meta, minSize } = column.columnDef;
    // `getSize()` also returns a default for columns that nobody has resized. Checking the sizing
    // state first keeps that default from overriding the automatic layout.
    const dragged = column.id in table.state.columnSizing ? column.getSize() : undefined;
    // If a column fills the remaining width, the others only get their minimum width.
    return {
      width: dragged ?? (meta?.fillWidth ? '100%' : undefined),
      minWidth: dragged ?? minSize,
      maxWidth: meta?.maxWidth,
    };
  }

  /** Starts to resize a column from its visible width, because the table library does not know this width. */
  const startResize = (column: Column<Data>, resize: (event: unknown) => void) => (event: SyntheticEvent) => {
    // The handle is the event's current target, and the header cell around it has the width that
    // the user sees.
    const width = event.currentTarget.closest('th')?.offsetWidth;
    // Must happen before `resize`, which takes its starting size from the table. Otherwise the
    // column would jump to the library's default size when the drag begins.
    if (width) table.setColumnSizing((sizes) => ({ ...sizes, [column.id]: width }));
    resize(event);
  };

  // A filling column gets no resize handle, and a placeholder header stays empty but keeps its
  // place in a grouped header. The page controls are left out if everything fits on one page. The
  // total beside them counts the top-level rows after filtering, across all pages.
  return (
    <div data-slot="data-table" className={cn('w-full', !noBorder && 'overflow-clip rounded-md border', className)}>
      <Table noWrapper={noWrapper}>
        <TableHeader>
          {table.getHeaderGroups().map((group) => (
            <TableRow key={group.id}>
              {group.headers.map((header) => (
                <TableHead
                  key={header.id}
                  colSpan={header.colSpan}
                  style={widthOf(header.column)}
                  aria-sort={ariaSort(header.column.getIsSorted())}
                >
                  {!header.isPlaceholder && <table.FlexRender header={header} />}
                  {header.column.getCanResize() && !header.column.columnDef.meta?.fillWidth && (
                    <div
                      className={cn(
                        'absolute inset-y-0 right-0 w-1 cursor-col-resize touch-none select-none',
                        header.column.getIsResizing() ? 'bg-accent' : 'hover:bg-border',
                      )}
                      onMouseDown={startResize(header.column, header.getResizeHandler())}
                      onTouchStart={startResize(header.column, header.getResizeHandler())}
                    />
                  )}
                </TableHead>
              ))}
            </TableRow>
          ))}
        </TableHeader>
        <TableBody>
          {rows.map((row) => (
            <TableRow key={row.id} data-state={row.getIsSelected() ? 'selected' : undefined}>
              {row.getAllCells().map((cell) => (
                <TableCell
                  key={cell.id}
                  style={widthOf(cell.column)}
                  className={cn(cell.column.columnDef.meta?.truncate && 'overflow-hidden')}
                >
                  <table.FlexRender cell={cell} />
                </TableCell>
              ))}
            </TableRow>
          ))}
          {rows.length === 0 && (
            <TableRow>
              <TableCell colSpan={columns.length} className="h-24 text-center text-muted-foreground">
                {emptyContent ?? 'No results.'}
              </TableCell>
            </TableRow>
          )}
        </TableBody>
      </Table>
      {pagination && table.getPageCount() > 1 && (
        <div className="flex items-center gap-3 border-t px-3 py-2 text-sm text-muted-foreground">
          <span className="mr-auto">{table.getFilteredRowModel().rows.length} total</span>
          <Button
            variant="outline"
            size="sm"
            disabled={!table.getCanPreviousPage()}
            onClick={() => table.previousPage()}
          >
            Previous
          </Button>
          <span>
            Page {table.state.pagination.pageIndex + 1} of {table.getPageCount()}
          </span>
          <Button variant="outline" size="sm" disabled={!table.getCanNextPage()} onClick={() => table.nextPage()}>
            Next
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * A header button that sorts its column. The negative margin of 1.5 cancels the padding of 1.5,
 * and the extra 0.75rem of width covers both sides, so the clickable area grows while the title
 * stays aligned with the cells below.
 */
export function SortableHeader<Data extends RowData>({
  column,
  title,
  className,
}: {
  column: Column<Data>;
  title: string;
  className?: string;
}) {
  // The argument of `toggleSorting` means "descending". It is true only if the column is ascending
  // now, so the order goes from unsorted to ascending, to descending and back to ascending.
  // Passing it explicitly also skips the library's unsorted step.
  return (
    <Button
      type="button"
      variant="ghost"
      className={cn('-m-1.5 flex h-auto w-[calc(100%+0.75rem)] justify-start p-1.5', className)}
      onClick={() => column.toggleSorting(column.getIsSorted() === 'asc')}
    >
      {title}
    </Button>
  );
}

function useDataTable<Data extends RowData>({
  columns,
  data,
  globalFilter,
  filterColumn,
  filterValue,
  onTableReady,
  pagination,
  pageSize = 50,
  getSubRows,
  defaultExpanded = true,
}: DataTableProps<Data>) {
  // `manualPagination` makes the library hand out all rows uncut. With `autoResetExpanded` off,
  // new data does not undo which rows the user has opened or closed. In the initial state, `true`
  // opens every row and an empty object opens none.
  const table = useTable({
    features,
    columns,
    data,
    getSubRows,
    manualPagination: !pagination,
    autoResetExpanded: false,
    // Shows the parents of a matching row, even if they do not match themselves.
    filterFromLeafRows: true,
    columnResizeMode: 'onChange',
    globalFilterFn: 'includesString',
    initialState: { pagination: { pageIndex: 0, pageSize }, expanded: getSubRows && defaultExpanded ? true : {} },
  });

  // An effect event sees the latest props without being a dependency. Callers may therefore pass a
  // new `getSubRows` function on every render without sending the user back to the first page.
  const applyFilters = useEffectEvent(() => {
    // An empty string is still applied and clears the search, while `undefined` leaves the table's
    // own global filter alone.
    if (globalFilter !== undefined) table.setGlobalFilter(globalFilter);
    // Replaces the whole list, so column filters that were set through the table instance are
    // dropped here.
    if (filterColumn)
      table.setColumnFilters(filterValue === undefined ? [] : [{ id: filterColumn, value: filterValue }]);
    // A shorter result may not have the current page any more. With pages of two, a user on the
    // second page would see nothing if only two rows match.
    table.setPageIndex(0);
    // Opens all parents, because a closed one would hide the match.
    if (getSubRows && (globalFilter || filterValue)) table.setExpanded(true);
  });
  useEffect(() => applyFilters(), [globalFilter, filterColumn, filterValue, pagination]);

  // Effects run in the order of their declaration, so on the first render the caller gets the
  // table after the filters have been set.
  const handOver = useEffectEvent(() => void onTableReady?.(table));
  useEffect(() => handOver(), [onTableReady]);
  return table;
}

/**
 * Completes the library's short names to the values of `aria-sort`: "asc" becomes "ascending" and
 * "desc" becomes "descending". An unsorted column gets no attribute.
 */
function ariaSort(direction: false | 'asc' | 'desc') {
  return direction ? (`${direction}ending` as const) : undefined;
}
