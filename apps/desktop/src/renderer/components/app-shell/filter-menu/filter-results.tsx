/*
 * Searches the statuses and labels for a query and shows the matches as one list with a heading
 * for each kind. The hook produces the flat array, and its order is shared by the rows, the
 * highlight index and the keyboard handling of the parent. The parent owns the highlight, while
 * the list reports pointer movement and focus back to it, so that mouse and keyboard act on the
 * same row.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { Fragment, useEffect, useMemo, useRef, type SyntheticEvent } from 'react';
import { labelsAtom, statusConfigsAtom } from '@/atoms/workspace-data.ts';
import { filterItems, filterSessionStatuses, offeredLabels } from '@/components/input/menus/label-items.ts';
import { StyledDropdownMenuSeparator } from '@/components/ui/styled-dropdown.tsx';
import { FilterRow } from './filter-row.tsx';
import { labelTarget, statusTarget, type Chips, type FilterTarget } from './use-chips.ts';

const HEADINGS = { statuses: 'Statuses', labels: 'Labels' };

/**
 * Returns the matching statuses and then the matching labels, each with the best match first. Returns null for a blank
 * query.
 */
export function useFilterResults(query: string): FilterTarget[] | null {
  const statuses = useAtomValue(statusConfigsAtom);
  const labels = useAtomValue(labelsAtom);
  return useMemo(() => {
    if (!query.trim()) return null;
    // Targets of one kind must stay together, because the list starts a section wherever the kind
    // changes. The ancestors of a label become its path: "Work" and "Clients" give "Work / Clients
    // / ", which is shown before the name.
    return [
      ...filterSessionStatuses(statuses, query).map(statusTarget),
      ...filterItems(offeredLabels(labels, []), query).map(({ config, ancestors }) =>
        labelTarget(config, ancestors.map((name) => `${name} / `).join('')),
      ),
    ];
  }, [statuses, labels, query]);
}

interface FilterResultsProps {
  chips: Chips;
  results: FilterTarget[];
  highlight: number;
  onHighlight: (index: number) => void;
}

/**
 * The content of the menu while there is a query. The focus stays in the text field, unless a row has a submenu to
 * open.
 */
export function FilterResults({ chips, results, highlight, onHighlight }: FilterResultsProps) {
  const listRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Headings and separators do not have this role, so the position among the menu items equals
    // the index in the results. With "nearest", a row that is already visible does not cause
    // scrolling.
    listRef.current?.querySelectorAll('[role="menuitem"]')[highlight]?.scrollIntoView({ block: 'nearest' });
  }, [highlight, results]);

  if (results.length === 0) {
    return (
      <p className="px-2 py-4 text-center text-xs whitespace-normal text-muted-foreground">
        一致するステータスまたはラベルがありません
      </p>
    );
  }
  return (
    <div
      ref={listRef}
      role="menu"
      aria-label="フィルター"
      className="flex max-h-[240px] scroll-pt-7 flex-col gap-0.5 overflow-y-auto *:shrink-0"
    >
      {results.map((target, index) => {
        // For index 0 there is no previous target, so the first row also gets a heading, but no
        // separator above it.
        const opensSection = target.kind !== results[index - 1]?.kind;
        // Preventing the default stops the menu from moving the focus to or from the row, and
        // stops a mouse press from taking it out of the text field. A row with a mode is exempt,
        // because its submenu needs the focus.
        const keepFocusInField = (event: SyntheticEvent) => chips.modeOf(target) || event.preventDefault();
        return (
          <Fragment key={`${target.kind}:${target.id}`}>
            {opensSection && index > 0 && <StyledDropdownMenuSeparator className="mx-0" />}
            {opensSection && (
              <div className="px-2 pt-1 pb-0.5 text-[10px] font-medium tracking-wider text-muted-foreground uppercase">
                {HEADINGS[target.kind]}
              </div>
            )}
            <FilterRow
              chips={chips}
              target={target}
              aria-current={index === highlight || undefined}
              className={cn(index === highlight && 'bg-foreground/5')}
              onFocus={() => onHighlight(index)}
              onPointerMove={(event) => {
                // The highlight follows the pointer even if the focus does not, so Enter in the
                // text field toggles the row under the pointer.
                onHighlight(index);
                keepFocusInField(event);
              }}
              onPointerLeave={keepFocusInField}
              onMouseDown={keepFocusInField}
            />
          </Fragment>
        );
      })}
    </div>
  );
}
