/*
 * Provides two menus for a table: one sorts and groups it, the other copies or downloads it. The
 * controls menu keeps no state of its own: its choices call the toggle methods of `view`, and its
 * marks are read back from there, so they agree with the headers of the grid. The export menu
 * passes the columns and rows it receives to the writers in `export.ts`, so its caller decides
 * which rows are exported and in what order.
 */
import { Check, ChevronDown, Copy, Download, FileText, ListFilter } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { useCopy } from '../lib/use-copy.ts';
import { IconButton } from '../ui/buttons.tsx';
import {
  DropdownMenu,
  DropdownMenuSub,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '../ui/styled-dropdown.tsx';
import { downloadXlsx, tableToCsv, tableToMarkdown } from './export.ts';
import { groupOptions } from './grouping.ts';
import type { TableBlockData, TableColumn, TableRow } from './table-data.ts';
import { SortIcon } from './table-grid.tsx';
import type { TableView } from './use-table-view.ts';

/**
 * Both writers take the columns and rows and return a string, so the menu can treat them alike.
 * The label also serves as the key and tells which copy was made last.
 */
const COPIES = [
  { label: 'Copy as Markdown', Icon: FileText, write: tableToMarkdown },
  { label: 'Copy as CSV', Icon: Copy, write: tableToCsv },
];

export function TableControlsMenu({
  table: { columns, rows },
  view,
  className,
}: {
  table: TableBlockData;
  view: TableView;
  className?: string;
}) {
  // One of the two is enough to highlight the button and to offer "Clear all".
  const isActive = Boolean(view.sort ?? view.grouping);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton title="Table Controls" className={cn(className, isActive && 'text-accent hover:text-accent')}>
          <ListFilter />
        </IconButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" className="z-floating-menu">
        <Submenu label="Sort by" isChosen={Boolean(view.sort)}>
          {columns.map((column, index) => {
            // The same direction drives the arrow in the grid header. It is undefined for an
            // unsorted column, which then gets no mark.
            const direction = view.directionOf(column);
            return (
              <Choice
                key={index}
                label={column.label}
                mark={direction && <SortIcon direction={direction} />}
                onPick={() => view.toggleSort(column)}
              />
            );
          })}
        </Submenu>
        <Submenu label="Group by" isChosen={Boolean(view.grouping)}>
          {columns.map((column, index) => (
            <GroupChoices key={index} column={column} rows={rows} view={view} />
          ))}
        </Submenu>
        {isActive && (
          <>
            <StyledDropdownMenuSeparator />
            <StyledDropdownMenuItem onSelect={view.clear}>Clear all</StyledDropdownMenuItem>
          </>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

export function TableExportMenu({
  columns,
  rows,
  filename,
}: {
  columns: TableColumn[];
  rows: TableRow[];
  filename: string;
}) {
  const { isCopied, copy } = useCopy();
  // `isCopied` says that something was copied, but not which format. The label is stored once the
  // copy has finished, so that the check mark appears at the chosen item alone.
  const [lastCopy, setLastCopy] = useState('');
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton title="Export table" className="w-auto gap-0.5 px-1.5">
          {isCopied ? <Check className="text-success" /> : <Copy />}
          <ChevronDown className="scale-75" />
        </IconButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" sideOffset={6} className="z-floating-menu">
        {COPIES.map(({ label, Icon, write }) => (
          <StyledDropdownMenuItem
            key={label}
            onSelect={() => void copy(write(columns, rows)).then(() => setLastCopy(label))}
          >
            {isCopied && lastCopy === label ? <Check className="text-success" /> : <Icon />}
            {label}
          </StyledDropdownMenuItem>
        ))}
        <StyledDropdownMenuItem onSelect={() => void downloadXlsx(columns, rows, filename)}>
          <Download />
          Download as XLSX
        </StyledDropdownMenuItem>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * Offers the ways to group one column. Amounts from 0 to 1000 in a currency column give a submenu
 * with "Exact", "$500", "$200", "$100" and "$50". A column without options, such as a badge column
 * or one whose amounts are all equal, becomes a single choice.
 */
function GroupChoices({ column, rows, view }: { column: TableColumn; rows: TableRow[]; view: TableView }) {
  // `groupOptions` reads the column's cell in every row, so the result is kept until the rows or
  // the column change.
  const options = useMemo(() => groupOptions(rows, column), [rows, column]);
  // Without a mode, `groupRows` puts rows with equal texts together. The mode is also the React
  // key, which works because the options of a column have different values.
  const choice = (label: string, mode?: string) => (
    <Choice
      key={mode}
      label={label}
      mark={view.isGroupedBy(column, mode) && <Check />}
      onPick={() => view.toggleGrouping(column, mode)}
    />
  );
  if (options.length === 0) return choice(column.label);
  return (
    <Submenu label={column.label} isChosen={view.isGroupedBy(column)}>
      {options.map(({ label, value }) => choice(label, value))}
    </Submenu>
  );
}

/**
 * The check mark on the trigger shows that a choice is active inside while the submenu is still
 * closed. Submenus can be nested: "Group by" holds one for each column that has several options.
 */
function Submenu({ label, isChosen, children }: { label: string; isChosen: boolean; children: ReactNode }) {
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger>
        <span className="flex-1">{label}</span>
        {isChosen && <Check className="text-accent" />}
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent className="z-floating-menu">{children}</StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/** Leaves the menu open, so that the user can try several choices. The current choice has a mark. */
function Choice({ label, mark, onPick }: { label: string; mark: ReactNode; onPick: () => void }) {
  // The default action of the select event would close the menu, so it is cancelled before the
  // choice is applied.
  const pick = (event: Event) => {
    event.preventDefault();
    onPick();
  };
  return (
    <StyledDropdownMenuItem className={cn('justify-between', mark && 'font-medium text-accent-text')} onSelect={pick}>
      {label}
      {mark}
    </StyledDropdownMenuItem>
  );
}
