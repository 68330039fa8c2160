/*
 * Draws the search field with an optional close button and, below it, the progress or the number
 * of results. It holds no state: typed text goes out through onSearchChange and is only shown once
 * the caller passes it back as searchQuery.
 */
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { Search, X } from 'lucide-react';
import type { ComponentProps } from 'react';
import { MAX_SEARCH_RESULTS, MIN_QUERY_LENGTH } from './search-results.ts';

/**
 * Further input props, such as autoFocus and onKeyDown, go to the field. They are spread last, so
 * a `value` or `onChange` among them would replace the field's own.
 */
export interface SessionSearchHeaderProps extends ComponentProps<'input'> {
  searchQuery: string;
  onSearchChange?: (query: string) => void;
  /**
   * Without this callback, no close button is drawn.
   */
  onSearchClose?: () => void;
  isSearching?: boolean;
  resultCount?: number;
  /**
   * If set, the text is `100+` and resultCount is not used.
   */
  exceededSearchLimit?: boolean;
}

export function SessionSearchHeader({
  searchQuery,
  onSearchChange,
  onSearchClose,
  isSearching,
  resultCount = 0,
  exceededSearchLimit,
  ...fieldProps
}: SessionSearchHeaderProps) {
  // The status line depends on the untrimmed length, so two spaces are enough to show it.
  return (
    <div role="search" className="shrink-0 px-2 pb-1.5">
      <div className="flex h-8 items-center gap-2 rounded-[8px] bg-foreground/3 pr-1 pl-2.5 shadow-minimal focus-within:bg-background">
        <Search aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
        <input
          type="text"
          aria-label="セッションを検索"
          placeholder="タイトルと本文を検索..."
          spellCheck={false}
          className="h-full min-w-0 flex-1 bg-transparent text-sm outline-none placeholder:text-foreground/40"
          value={searchQuery}
          onChange={(event) => onSearchChange?.(event.target.value)}
          {...fieldProps}
        />
        {onSearchClose && (
          <Hint label="検索を閉じる">
            <button
              type="button"
              aria-label="検索を閉じる"
              className="focus-ring flex size-6 items-center justify-center rounded-[6px] text-muted-foreground outline-none hover:bg-foreground/8 hover:text-foreground"
              onClick={() => onSearchClose()}
            >
              <X className="size-3.5" />
            </button>
          </Hint>
        )}
      </div>
      {searchQuery.length >= MIN_QUERY_LENGTH && (
        <div aria-live="polite" className="flex items-center gap-1.5 px-2 pt-2 text-xs text-muted-foreground">
          {isSearching && <Spinner className="text-[9px]" />}
          {isSearching ? '検索中…' : `${exceededSearchLimit ? `${MAX_SEARCH_RESULTS}+` : resultCount} 件`}
        </div>
      )}
    </div>
  );
}
