import type { RowData } from '@tanstack/react-table';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { DataTableOverlay } from '@zorva-agent/ui/overlay/data-table-overlay.tsx';
import { FullscreenButton, SHOWN_ON_HOVER } from '@zorva-agent/ui/ui/buttons.tsx';
import { useState } from 'react';
import { Info_DataTable, type Info_DataTableProps } from './info-data-table.tsx';

/** The properties of a table that has its own columns and texts. */
export interface ReadyTableProps<Data> {
  data: Data[];
  searchable?: boolean;
  maxHeight?: number;
  fullscreen?: boolean;
  fullscreenTitle?: string;
  className?: string;
}

interface FullscreenTableProps<Data extends RowData>
  extends ReadyTableProps<Data>, Pick<Info_DataTableProps<Data>, 'columns' | 'emptyContent' | 'getSubRows'> {
  placeholder: string;
  fullscreenTitle: string;
  subtitle: string;
  buttonLabel?: string;
}

/**
 * A table that can also open in the full window. The large table does not take over the search text and the sort order.
 */
export function FullscreenTable<Data extends RowData>({
  searchable,
  placeholder,
  maxHeight = 400,
  fullscreen,
  fullscreenTitle,
  subtitle,
  buttonLabel = 'フルスクリーン表示',
  className,
  ...rest
}: FullscreenTableProps<Data>) {
  const [isOpen, setOpen] = useState(false);
  const table = { ...rest, searchable: searchable && { placeholder } };
  return (
    <>
      <Info_DataTable
        {...table}
        maxHeight={maxHeight}
        className={className}
        floatingAction={
          fullscreen && (
            <FullscreenButton
              title={buttonLabel}
              className={cn(SHOWN_ON_HOVER, 'size-[24px] bg-background')}
              onClick={() => setOpen(true)}
            />
          )
        }
      />
      {fullscreen && (
        <DataTableOverlay isOpen={isOpen} onClose={() => setOpen(false)} title={fullscreenTitle} subtitle={subtitle}>
          {/* The table keeps its height during a search. The overlay centres its content, so a shorter table would move
              the search field while the user types. */}
          <Info_DataTable {...table} className={cn(searchable && 'min-h-[calc(100dvh-7rem)]')} />
        </DataTableOverlay>
      )}
    </>
  );
}
