/*
 * Puts a search field, a scrolling table and an optional floating action into one block. The
 * search text is kept here and goes down to DataTable as a filter, while the columns, rows and
 * empty content are passed on as they are. ContentState wraps the block, so loading or an error
 * replaces the search field together with the table.
 */
import type { RowData } from '@tanstack/react-table';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Search } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { type ColumnDef, DataTable, SortableHeader } from '@/components/ui/data-table.tsx';
import { Input } from '@/components/ui/input.tsx';
import { ContentState } from './content-state.tsx';

export { SortableHeader, type ColumnDef };

export interface Info_DataTableProps<Data extends RowData> {
  columns: ColumnDef<Data>[];
  data: Data[];
  /** Without a `column`, all columns with values are searched. */
  searchable?: boolean | { placeholder?: string; column?: string };
  /**
   * In pixels, for the whole block including the search field. The rows scroll in the space that
   * is left.
   */
  maxHeight?: number;
  loading?: boolean;
  error?: string;
  emptyContent?: ReactNode;
  /** Shown in the top right corner, above the scrolling rows. */
  floatingAction?: ReactNode;
  getSubRows?: (row: Data) => Data[] | undefined;
  className?: string;
}

export function Info_DataTable<Data extends RowData>({
  searchable,
  maxHeight,
  loading,
  error,
  floatingAction,
  className,
  ...table
}: Info_DataTableProps<Data>) {
  // Held outside ContentState, so the text is still there when the table returns after loading or
  // an error.
  const [searchText, setSearchText] = useState('');
  const { placeholder = 'Search...', column } = typeof searchable === 'object' ? searchable : {};
  // Only one kind of filter is passed. If the user types "bug", a `column` of 'name' gives
  // filterColumn 'name' and filterValue 'bug', while a plain `true` gives globalFilter 'bug'.
  const filter = column ? { filterColumn: column, filterValue: searchText } : { globalFilter: searchText };
  return (
    <ContentState loading={loading} error={error} isPart>
      <div className={cn('group/block relative isolate flex flex-col', className)} style={{ maxHeight }}>
        {floatingAction && <div className="absolute top-[10px] right-[6px] z-sticky flex">{floatingAction}</div>}
        {searchable && (
          <label className="flex shrink-0 items-center gap-2 border-b pr-10 pl-4 text-muted-foreground focus-within:text-foreground">
            <Search className="size-3.5 shrink-0" />
            <Input
              aria-label={placeholder}
              placeholder={placeholder}
              value={searchText}
              onChange={(event) => setSearchText(event.target.value)}
              className="h-[44px] rounded-none border-0 px-0 text-foreground focus-visible:ring-0"
            />
          </label>
        )}
        <div className="min-h-0 overflow-auto [&_:is(td,th):first-child]:pl-4 [&_:is(td,th):last-child]:pr-4 [&_td]:py-2 [&_th]:h-[44px]">
          <DataTable {...table} {...filter} noBorder noWrapper />
        </div>
      </div>
    </ContentState>
  );
}
