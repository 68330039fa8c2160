import { useAtomValue } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { shownSessionIdAtom } from '@/atoms/navigation.ts';
import { isSearchActiveAtom, searchQueryAtom } from '@/atoms/search.ts';
import { workspaceSessionMetasAtom, sessionMatcherAtom, type SessionMatcher } from '@/atoms/session-filter.ts';
import { windowWorkspaceIdAtom, type SessionMeta } from '@/atoms/sessions.ts';
import { hasChips, viewFiltersAtom } from '@/atoms/view-filters.ts';
import { searchLog } from '@/lib/logger.ts';
import type { SessionFilter } from '../../../shared/navigation.ts';
import { groupSessionsByDate, type Section } from './dates.ts';
import { tickAtom } from './relative-time.tsx';
import { MIN_QUERY_LENGTH, rankSessions, splitResults } from './search-results.ts';
import { useContentSearch } from './use-content-search.ts';

const BATCH_SIZE = 20;

/**
 * The rows that are drawn: the newest ones up to `end`, and those in `far`, around an open session that is much further
 * down.
 */
interface Drawn {
  end: number;
  far?: { start: number; end: number };
}

const FIRST_ROWS: Drawn = { end: BATCH_SIZE };

/**
 * Returns the content of the list. These are the newest sessions of a view, grouped by day. If the query has at least
 * two characters, these are the search results.
 */
export function useListContent(filter: SessionFilter) {
  useAtomValue(tickAtom); // draws the list again when today becomes yesterday
  const sessions = useAtomValue(workspaceSessionMetasAtom);
  const chips = useAtomValue(viewFiltersAtom(filter));
  const createMatcher = useAtomValue(sessionMatcherAtom);
  const shownId = useAtomValue(shownSessionIdAtom);

  const typed = useAtomValue(searchQueryAtom);
  const query = useAtomValue(isSearchActiveAtom) && typed.length >= MIN_QUERY_LENGTH ? typed : undefined;
  const search = useContentSearch(useAtomValue(windowWorkspaceIdAtom), query);
  const hasActiveFilters = filter.kind !== 'allSessions' || hasChips(chips);
  const results = useMemo(() => {
    if (query === undefined) return null;
    const ranked = rankSessions(sessions, query, search.counts);
    const isInView = hasActiveFilters ? createMatcher(filter, chips) : undefined;
    return { itemCount: ranked.length, ...splitResults(ranked, isInView) };
  }, [sessions, query, search.counts, filter, chips, hasActiveFilters, createMatcher]);

  useEffect(() => {
    if (!results?.itemCount) return;
    const { matchingFilterItems, otherResultItems, exceededSearchLimit: exceeded, itemCount } = results;
    searchLog.info('search:grouping', {
      searchQuery: query,
      currentFilterKind: filter.kind,
      currentFilterStateId: filter.kind === 'state' ? filter.stateId : undefined,
      hasActiveFilters,
      statusFilterSize: chips.statuses.size,
      labelFilterSize: chips.labels.size,
      itemCount,
    });
    if (!hasActiveFilters) return;
    searchLog.info('search:grouping:result', {
      matchingCount: matchingFilterItems.length,
      othersCount: otherResultItems.length,
      exceeded,
    });
  }, [results, query, filter, chips, hasActiveFilters]);

  const [page, setPage] = useState({ typed, drawn: FIRST_ROWS });
  if (page.typed !== typed) setPage({ typed, drawn: FIRST_ROWS });
  const draw = (drawn: Drawn) => setPage({ typed, drawn });

  if (results) {
    const { matchingFilterItems, otherResultItems, exceededSearchLimit } = results;
    const sections: Section[] = [
      { key: 'in-view', label: '現在の表示', sessions: matchingFilterItems },
      { key: 'others', label: 'その他の会話', sessions: otherResultItems },
    ];
    const rows = [...matchingFilterItems, ...otherResultItems];
    return {
      sections: sections.filter((section) => section.sessions.length > 0),
      rows,
      isListed: (session: SessionMeta) => rows.includes(session),
      search: {
        ...search,
        query,
        exceededSearchLimit,
        isNoneInView: matchingFilterItems.length === 0 && otherResultItems.length > 0,
      },
    };
  }

  const isInView = createMatcher(filter, chips);
  const { end, far } = page.drawn;
  const found = findFirst(sessions, isInView, (far?.end ?? end) + 1);
  const newest = found.slice(0, end);
  const farRows = far ? found.slice(far.start, far.end) : [];
  const rows = [...newest, ...farRows];
  const shown = sessions.find(({ id }) => id === shownId);
  if (far && !(shown && farRows.includes(shown))) {
    draw({ end });
  } else if (shown && !rows.includes(shown) && isInView(shown)) {
    // The open session is in this view, but its row is not drawn, for example because a link has opened the session. So
    // the rows around it are drawn too.
    const place = sessions.slice(0, sessions.indexOf(shown)).filter(isInView).length;
    draw(joined({ end, far: { start: place - BATCH_SIZE, end: place + BATCH_SIZE } }));
  }
  const [firstFar, ...otherFar] = groupSessionsByDate(farRows);
  const fillGap =
    far && (() => draw(joined({ end: end + BATCH_SIZE, far: { ...far, start: far.start - BATCH_SIZE } })));
  const extend = () => draw(far ? { end, far: { ...far, end: far.end + BATCH_SIZE } } : { end: end + BATCH_SIZE });
  return {
    sections: [
      ...groupSessionsByDate(newest),
      ...(firstFar ? [{ ...firstFar, key: `far-${firstFar.key}`, loadBefore: fillGap }, ...otherFar] : []),
    ],
    rows,
    isListed: isInView,
    loadMore: found.length > (far?.end ?? end) ? extend : undefined,
  };
}

/** If the rows in `far` directly follow the newest ones or overlap with them, returns one range for both. */
function joined({ end, far }: Drawn): Drawn {
  return far && far.start <= end ? { end: Math.max(end, far.end) } : { end, far };
}

/** Stops after `count` sessions, because only twenty of maybe ten thousand are shown. */
function findFirst(sessions: SessionMeta[], matches: SessionMatcher, count: number): SessionMeta[] {
  const found: SessionMeta[] = [];
  for (const session of sessions) {
    if (matches(session) && found.push(session) === count) break;
  }
  return found;
}
