/*
 * Provides the parts of a data table with a sticky header. The table uses separate borders without
 * spacing, and in this mode browsers do not draw borders of rows, so the cells carry them.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps } from 'react';
import { styled } from './styled.tsx';

/**
 * By default, a wide table scrolls sideways. With `noWrapper`, the caller must provide the scrolling element. The
 * header then stays visible while this element scrolls down.
 */
export function Table({ noWrapper, className, ...props }: ComponentProps<'table'> & { noWrapper?: boolean }) {
  const table = (
    <table
      data-slot="table"
      className={cn('w-full caption-bottom border-separate border-spacing-0 text-sm', className)}
      {...props}
    />
  );
  // The wrapper is a scroll container, so sticky header cells hold on to it and not to an outer
  // element that scrolls down.
  return noWrapper ? table : <div className="w-full overflow-x-auto">{table}</div>;
}

/**
 * A cell with a checkbox drops its right padding, so that the next column sits closer.
 */
const cell = 'p-1.5 align-middle has-[[role=checkbox]]:pr-0';

export const TableHeader = styled('thead', 'table-header');
export const TableBody = styled('tbody', 'table-body', '[&>tr:last-child>td]:border-b-0');
export const TableFooter = styled('tfoot', 'table-footer', 'bg-muted/50 font-medium [&_td]:border-t [&_td]:border-b-0');
export const TableRow = styled('tr', 'table-row', 'transition-colors hover:bg-muted/50 data-[state=selected]:bg-muted');
export const TableHead = styled('th', 'table-head', [
  cell,
  'sticky top-0 z-local border-b-[1.5px] bg-card text-left font-medium whitespace-nowrap',
]);
export const TableCell = styled('td', 'table-cell', [cell, 'border-b']);
export const TableCaption = styled('caption', 'table-caption', 'mt-4 text-sm text-muted-foreground');
