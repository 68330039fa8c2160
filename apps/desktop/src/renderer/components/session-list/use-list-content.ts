import { useAtomValue } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { shownSessionIdAtom } from '@/atoms/navigation.ts';
import { isSearchActiveAtom, searchQueryAtom } from '@/atoms/search.ts';
import { orderedSessionsAtom, sessionMatcherAtom, type SessionMatcher } from '@/atoms/session-filter.ts';
import { windowWorkspaceIdAtom, type SessionMeta } from '@/atoms/sessions.ts';
import { viewFiltersAtom } from '@/atoms/view-filters.ts';
import { searchLog } from '@/lib/logger.ts';
import type { SessionFilter } from '../../../shared/navigation.ts';
import { groupSessionsByDate, type Section } from './dates.ts';
import { tickAtom } from './relative-time.tsx';
import { MIN_QUERY_LENGTH, rankSessions, splitResults } from './search-results.ts';
import { useContentSearch } from './use-content-search.ts';

const BATCH_SIZE = 20;

/** What the list shows: a view's newest sessions by day or, from the second character of a query on, the results. */
export function useListContent(filter: SessionFilter) {
  useAtomValue(tickAtom); // today becomes yesterday
  const sessions = useAtomValue(orderedSessionsAtom);
  const chips = useAtomValue(viewFiltersAtom(filter));
  const createMatcher = useAtomValue(sessionMatcherAtom);
  const shownId = useAtomValue(shownSessionIdAtom);

  const typed = useAtomValue(searchQueryAtom);
  const query = useAtomValue(isSearchActiveAtom) && typed.length >= MIN_QUERY_LENGTH ? typed : undefined;
  const search = useContentSearch(useAtomValue(windowWorkspaceIdAtom), query);
  const results = useMemo(() => {
    if (query === undefined) return null;
    const ranked = rankSessions(sessions, query, search.counts);
    const hasActiveFilters = filter.kind !== 'allSessions' || chips.statuses.size + chips.labels.size > 0;
    return splitResults(ranked, hasActiveFilters ? createMatcher(filter, chips) : undefined);
  }, [sessions, query, search.counts, filter, chips, createMatcher]);

  useEffect(() => {
    if (!results) return;
    const { inView, others, exceededLimit: exceeded } = results;
    searchLog.info('search:grouping:result', { matchingCount: inView.length, othersCount: others.length, exceeded });
  }, [results]);

  const [page, setPage] = useState({ typed, limit: BATCH_SIZE });
  if (page.typed !== typed) setPage({ typed, limit: BATCH_SIZE });

  if (results) {
    const { inView, others, exceededLimit } = results;
    const sections: Section[] = [
      { key: 'in-view', label: '現在の表示', sessions: inView },
      { key: 'others', label: 'その他の会話', sessions: others },
    ];
    const rows = [...inView, ...others];
    return {
      sections: sections.filter((section) => section.sessions.length > 0),
      rows,
      isListed: (session: SessionMeta) => rows.includes(session),
      search: { ...search, query, exceededLimit, isNoneInView: inView.length === 0 && others.length > 0 },
    };
  }

  const isInView = createMatcher(filter, chips);
  const found = findFirst(sessions, isInView, page.limit + 1);
  const rows = found.slice(0, page.limit);
  // A link or a notification can open a session that lies far down in the list.
  const shown = sessions.find(({ id }) => id === shownId);
  if (shown && !rows.includes(shown) && isInView(shown)) {
    const place = sessions.slice(0, sessions.indexOf(shown)).filter(isInView).length;
    setPage({ typed, limit: place + BATCH_SIZE });
  }
  return {
    sections: groupSessionsByDate(rows),
    rows,
    isListed: isInView,
    loadMore: found.length > rows.length ? () => setPage({ typed, limit: page.limit + BATCH_SIZE }) : undefined,
  };
}

/** Stops there: of ten thousand sessions, twenty are shown. */
function findFirst(sessions: SessionMeta[], matches: SessionMatcher, count: number): SessionMeta[] {
  const found: SessionMeta[] = [];
  for (const session of sessions) {
    if (matches(session) && found.push(session) === count) break;
  }
  return found;
}
