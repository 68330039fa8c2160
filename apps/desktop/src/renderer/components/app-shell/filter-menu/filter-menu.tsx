/*
 * Shows a header button that opens a menu for filtering the current view, and handles the keyboard
 * inside that menu. A blank query shows the filter tree, and any other query shows a flat list of
 * results; both change the same filters through the object from useChips. The focus normally stays
 * in the text field, so the panel keeps the index of the highlighted result itself and passes it
 * to the list. In the tree, the focus moves to the items instead, and two key handlers carry it
 * between the field and the items.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useAtomValue } from 'jotai';
import { ListFilter, Search } from 'lucide-react';
import { useRef, useState, type KeyboardEvent } from 'react';
import { isSearchActiveAtom } from '@/atoms/search.ts';
import { store } from '@/atoms/store.ts';
import { hasChips, viewFiltersAtom } from '@/atoms/view-filters.ts';
import { HeaderIconButton } from '@/components/ui/header-icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { useAfterClose } from '@/hooks/use-after-close.ts';
import type { SessionFilter } from '../../../../shared/navigation.ts';
import { FilterResults, useFilterResults } from './filter-results.tsx';
import { FilterTree } from './filter-tree.tsx';
import { useChips } from './use-chips.ts';

/**
 * Skips disabled items such as pinned filters, because they cannot take the focus.
 */
const FIRST_ITEM = '[role="menuitem"]:not([data-disabled])';

/** Filters the current view by statuses and labels. The menu stays open while the user changes the filters. */
export function FilterMenu({ filter }: { filter: SessionFilter }) {
  const isFiltered = hasChips(useAtomValue(viewFiltersAtom(filter)));
  const { afterClose, onCloseAutoFocus } = useAfterClose();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <HeaderIconButton
          icon={<ListFilter className="size-4" />}
          aria-label="チャットをフィルター"
          aria-haspopup="dialog"
          data-filtered={isFiltered || undefined}
          className={cn(
            isFiltered &&
              'bg-accent/10 text-accent hover:bg-accent/15 hover:text-accent aria-expanded:bg-accent/15 aria-expanded:text-accent',
          )}
        />
      </DropdownMenuTrigger>
      {/* Screen readers treat this as a dialog, because a menu may not contain a text field. */}
      <StyledDropdownMenuContent
        role="dialog"
        aria-orientation={undefined}
        align="end"
        className="w-[240px]"
        onCloseAutoFocus={onCloseAutoFocus}
      >
        <FilterPanel filter={filter} onSearch={() => afterClose(() => store.set(isSearchActiveAtom, true))} />
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * The content of the open menu. It is removed when the menu closes, so the search text is empty at the next opening.
 */
function FilterPanel({ filter, onSearch }: { filter: SessionFilter; onSearch: () => void }) {
  const chips = useChips(filter);
  const [query, setQuery] = useState('');
  // An index into the results. It can point past the end if the statuses or labels change while
  // the menu is open; Enter then finds no target and does nothing.
  const [highlight, setHighlight] = useState(0);
  // Null means a blank query, and an empty array means that nothing matches. The key handlers and
  // the rendering depend on this difference.
  const results = useFilterResults(query);
  const panelRef = useRef<HTMLDivElement>(null);
  const fieldRef = useRef<HTMLInputElement>(null);
  const firstItem = () => panelRef.current?.querySelector<HTMLElement>(FIRST_ITEM);

  function onFieldKeyDown(event: KeyboardEvent): void {
    event.stopPropagation(); // otherwise, the menu would use letters for its own search
    // While an input method is composing text, Enter and the arrow keys belong to it. Without this
    // check, the Enter that confirms a conversion could also toggle a filter.
    if (isComposing(event)) return;
    // Other keys give undefined. The step wraps around at both ends: with 5 results, ArrowUp from
    // index 0 gives (0 - 1 + 5) % 5 = 4, and ArrowDown from 4 gives 0. Without the added length,
    // the first case would give -1.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const highlighted = results?.[highlight];
    if (step && !results) firstItem()?.focus();
    else if (step && results?.length) setHighlight((highlight + step + results.length) % results.length);
    else if (event.key === 'Enter' && highlighted) chips.toggle(highlighted);
    else return;
    // Only handled keys get here. The others keep their default action, so that ArrowLeft still
    // moves the caret, for example.
    event.preventDefault();
  }

  /** Returns the focus to the text field if the user goes up from the first item, or starts to type. */
  function onItemKeyDown(event: KeyboardEvent): void {
    // Applies to the tree only, because the arrow keys move the highlight and not the focus while
    // there are results.
    const leadsUp = event.key === 'ArrowUp' && !results && event.target === firstItem();
    // Matches one visible character, but not names such as "Enter" or "Tab", nor the space, which
    // remains available to the item. "Process" is the key that browsers report when an input
    // method handles the key press. Shortcuts with Ctrl or Meta are left alone.
    const isTyping = /^(\S|Backspace|Process)$/u.test(event.key) && !event.ctrlKey && !event.metaKey;
    if (event.target === fieldRef.current || !(leadsUp || isTyping)) return;
    // This runs in the capture phase, so the item and the menu do not see the key. The default
    // action is not prevented, so a typed character goes into the field that has just received the
    // focus.
    event.stopPropagation();
    fieldRef.current?.focus();
  }

  return (
    <div ref={panelRef} className="flex min-w-0 flex-col gap-0.5" onKeyDownCapture={onItemKeyDown}>
      <div className="flex h-7 items-center justify-between px-2 text-xs text-muted-foreground">
        <span className="font-medium">チャットをフィルター</span>
        {hasChips(chips.filters) && (
          <button
            type="button"
            className="focus-ring -mr-1 rounded-[4px] px-1 hover:text-foreground"
            onClick={() => {
              // The button is shown only while there are filters, so it can disappear after this
              // call and would take the focus with it.
              chips.clear();
              fieldRef.current?.focus();
            }}
          >
            Clear
          </button>
        )}
      </div>
      <input
        ref={fieldRef}
        autoFocus
        value={query}
        aria-label="ステータスとラベルを検索"
        placeholder="ステータスとラベルを検索..."
        className="mx-0.5 mb-1 h-7 min-w-0 rounded-[6px] bg-foreground/5 px-2 text-sm outline-none placeholder:text-muted-foreground"
        onChange={(event) => {
          // Another query gives other results, so the old index would point to an unrelated row.
          // The best match of the first section is highlighted again.
          setQuery(event.target.value);
          setHighlight(0);
        }}
        onKeyDown={onFieldKeyDown}
      />
      {results ? (
        <FilterResults chips={chips} results={results} highlight={highlight} onHighlight={setHighlight} />
      ) : (
        <div role="menu" aria-label="フィルター" className="flex flex-col gap-0.5">
          <FilterTree chips={chips} />
          <StyledDropdownMenuSeparator />
          <StyledDropdownMenuItem onClick={onSearch}>
            <Search />
            検索
          </StyledDropdownMenuItem>
        </div>
      )}
    </div>
  );
}
