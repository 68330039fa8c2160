import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { useAtomValue } from 'jotai';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { sessionFilterAtom } from '@/atoms/navigation.ts';
import { closeSearch, isSearchActiveAtom, searchQueryAtom } from '@/atoms/search.ts';
import { renameSession } from '@/atoms/session-commands.ts';
import { sessionsLoadedAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { RenameDialog } from '@/components/ui/rename-dialog.tsx';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { getSessionTitle } from '@/lib/session-title.ts';
import { NoSessions, NothingFound } from './empty-list.tsx';
import { SessionItem, type RowHandlers } from './session-item.tsx';
import { SessionSearchHeader } from './session-search-header.tsx';
import { useListContent } from './use-list-content.ts';
import { useListSelection } from './use-list-selection.ts';

/**
 * When rows are inserted, the browser chooses one visible element and keeps it in the same place on the screen. It
 * never chooses an element with this class. So it always chooses the row of a session.
 */
const NO_ANCHOR = '[overflow-anchor:none]';

const setQuery = (query: string) => store.set(searchQueryAtom, query);

/** The sessions of the current view, or the results of the search. */
export function SessionList() {
  const filter = useAtomValue(sessionFilterAtom);
  const isLoaded = useAtomValue(sessionsLoadedAtom);
  const isSearchActive = useAtomValue(isSearchActiveAtom);
  const typed = useAtomValue(searchQueryAtom);
  const { sections, rows, isListed, search, loadMore } = useListContent(filter);
  const list = useListSelection(
    rows.map(({ id }) => id),
    isListed,
  );
  const [renaming, setRenaming] = useState<{ id: string; name: string } | null>(null);

  const handlers = useRowHandlers({
    onPress: list.onPress,
    onKeyDown: list.onRowKeyDown,
    onFocus: list.setActiveId,
    // Opens the dialog only after the menu has closed.
    onRename: (session) => requestAnimationFrame(() => setRenaming({ id: session.id, name: getSessionTitle(session) })),
  });

  // All sections are in one flat list. So a row that moves to another day stays the same element, and keeps its focus
  // and its open menu.
  const children = sections.flatMap(({ key, label, sessions, loadBefore }) => [
    loadBefore && (
      <div key={`gap:${rows.length}`} role="row" className={NO_ANCHOR}>
        <div role="gridcell">
          <LoadMoreRow onReach={loadBefore} />
        </div>
      </div>
    ),
    <SessionListSectionHeader key={`header:${key}`}>{label}</SessionListSectionHeader>,
    ...sessions.map((session, index) => (
      <SessionItem
        key={session.id}
        item={session}
        handlers={handlers}
        isFirstInGroup={index === 0}
        isActive={session.id === list.activeId}
        isSelected={session.id === list.selected}
        isInMultiSelect={list.selectedIds.size > 1 && list.selectedIds.has(session.id)}
        searchQuery={search?.query}
        chatMatchCount={search?.counts.get(session.id)}
      />
    )),
  ]);

  return (
    <div data-focus-zone="session-list" className="flex min-h-0 flex-1 flex-col">
      {isSearchActive && (
        <SessionSearchHeader
          autoFocus
          searchQuery={typed}
          onSearchChange={setQuery}
          onSearchClose={closeSearch}
          onKeyDown={list.onFieldKeyDown}
          isSearching={search?.isSearching}
          resultCount={rows.length}
          exceededSearchLimit={search?.exceededSearchLimit}
        />
      )}
      {/* The search field is outside this focus zone. Inside the zone, Tab would lead from the field to the next
          zone and skip the field's close button. */}
      <div ref={list.zoneRef} className="flex min-h-0 flex-1 flex-col">
        {rows.length === 0 && !isSearchActive ? (
          isLoaded && <NoSessions filter={filter} />
        ) : (
          <ScrollArea className="min-h-0 flex-1 mask-t-from-[calc(100%-8px)]">
            {search?.hasFailed && (
              <p role="alert" className="px-4 py-3 text-xs text-destructive-text">
                本文の検索に失敗しました。タイトルだけを検索した結果です。
              </p>
            )}
            {search && rows.length === 0 && !search.isSearching && !search.hasFailed && (
              <NothingFound onClear={() => setQuery('')} />
            )}
            {search?.isNoneInView && (
              <p className="px-4 py-3 text-xs text-muted-foreground">このフィルターでは見つからなかったよ</p>
            )}
            {/* Not a listbox, because the options of a listbox may not contain buttons. */}
            <div role="grid" aria-label="Sessions" aria-multiselectable className="pb-3">
              {children}
            </div>
            {loadMore && <LoadMoreRow key={rows.length} onReach={loadMore} />}
          </ScrollArea>
        )}
      </div>
      <RenameDialog
        open={renaming !== null}
        onOpenChange={() => setRenaming(null)}
        title="セッション名を変更"
        placeholder="セッション名を入力..."
        value={renaming?.name ?? ''}
        onValueChange={(name) => setRenaming(renaming && { ...renaming, name })}
        onSubmit={() => {
          if (renaming?.name.trim()) void renameSession(renaming.id, renaming.name.trim());
          setRenaming(null);
        }}
      />
    </div>
  );
}

export function SessionListSectionHeader({ children }: { children: ReactNode }) {
  return (
    <div
      role="row"
      className={cn(
        NO_ANCHOR,
        'px-4 pt-3 pb-1.5 text-[11px] font-medium tracking-wider text-muted-foreground uppercase select-none',
      )}
    >
      <span role="rowheader">{children}</span>
    </div>
  );
}

/** Calls `onReach` as soon as this row is nearly visible. If it is visible from the start, this happens at once. */
function LoadMoreRow({ onReach }: { onReach: () => void }) {
  const ref = useRef<HTMLDivElement>(null);
  // The spinner is drawn only after the row was reached, because an invisible spinner would keep an idle window
  // painting.
  const [isReached, setReached] = useState(false);
  const reach = useEffectEvent(() => {
    setReached(true);
    onReach();
  });
  useEffect(() => {
    if (!ref.current) return;
    const observer = new IntersectionObserver((entries) => entries.some((entry) => entry.isIntersecting) && reach(), {
      root: ref.current.closest('[data-radix-scroll-area-viewport]'),
      rootMargin: '400px', // loads rows before they are visible, so that the visible ones do not move
    });
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={ref} className="flex h-10 items-start justify-center text-sm text-muted-foreground">
      {isReached && <Spinner />}
    </div>
  );
}

/** Returns the same object at every render. It calls the handlers of the last render. */
function useRowHandlers(handlers: RowHandlers): RowHandlers {
  const latest = useRef(handlers);
  useLayoutEffect(() => {
    latest.current = handlers;
  });
  const [stable] = useState<RowHandlers>(() => ({
    onPress: (id, event) => latest.current.onPress(id, event),
    onKeyDown: (event) => latest.current.onKeyDown(event),
    onFocus: (id) => latest.current.onFocus(id),
    onRename: (session) => latest.current.onRename(session),
  }));
  return stable;
}
