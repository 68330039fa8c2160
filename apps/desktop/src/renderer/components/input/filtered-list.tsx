import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { Command } from 'cmdk';
import { Fragment, useState, type KeyboardEvent, type ReactNode } from 'react';
import { containsQuery } from './menus/scoring.ts';

export interface ListRow {
  id: string;
  /** The texts that the filter searches. A row without them is always shown. */
  searchTexts?: string[];
  content: ReactNode;
  /** A row without this function cannot be chosen. */
  onSelect?(): void;
}

interface FilteredListProps {
  label: string;
  /** The rows in groups, with a line between the groups. A group without rows is not shown. */
  groups: readonly (readonly ListRow[])[];
  /** Rows that are always visible, below the scrolling part of the list. */
  actions?: readonly ListRow[];
  /** If set, the list has a filter field. */
  filterPlaceholder?: string;
  emptyText?: string;
  /** The row that is highlighted first. */
  defaultId?: string;
  className?: string;
}

/** The content of a popover in which the user chooses a row, with the pointer, the arrow keys or a filter. */
export function FilteredList(props: FilteredListProps) {
  const { label, groups, actions = [], filterPlaceholder, emptyText, defaultId, className } = props;
  const [filter, setFilter] = useState('');
  const shown = groups
    .map((rows) => rows.filter(({ searchTexts }) => !searchTexts || containsQuery(filter, ...searchTexts)))
    .filter((rows) => rows.length > 0);
  const keepFromList = (event: KeyboardEvent) => isComposing(event) && event.stopPropagation();

  return (
    <Command
      label={label}
      shouldFilter={false}
      loop
      defaultValue={defaultId}
      tabIndex={filterPlaceholder ? -1 : 0}
      className={cn('text-sm outline-none select-none', className)}
    >
      {filterPlaceholder && (
        <Command.Input
          autoFocus
          value={filter}
          onValueChange={setFilter}
          onKeyDown={keepFromList}
          placeholder={filterPlaceholder}
          className="w-full border-b border-border/50 px-3 py-2 outline-none placeholder:text-muted-foreground"
        />
      )}
      <Command.List label={label}>
        <div className="max-h-[240px] scroll-py-1 overflow-y-auto p-1 empty:hidden">
          {shown.map((rows, index) => (
            <Fragment key={rows[0]?.id}>
              {index > 0 && <div className="-mx-1 my-1 border-t border-border/50" />}
              {rows.map(drawRow)}
            </Fragment>
          ))}
          {shown.length === 0 && filter && (
            <p className="px-2 py-3 text-center text-xs text-muted-foreground">{emptyText}</p>
          )}
        </div>
        {actions.length > 0 && (
          <div className={cn('p-1', (shown.length > 0 || filter) && 'border-t border-border/50')}>
            {actions.map(drawRow)}
          </div>
        )}
      </Command.List>
    </Command>
  );
}

function drawRow({ id, content, onSelect }: ListRow) {
  return (
    <Command.Item
      key={id}
      value={id}
      disabled={!onSelect}
      onSelect={onSelect}
      className="flex cursor-pointer items-center gap-2 rounded-md px-2 py-1.5 aria-disabled:cursor-default aria-selected:bg-foreground/5"
    >
      {content}
    </Command.Item>
  );
}
