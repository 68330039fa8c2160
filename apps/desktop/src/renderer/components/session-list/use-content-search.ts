/*
 * Fetches match counts per session from the app bridge once the query has stayed the same for 100
 * ms. A new workspace or query cancels the waiting timer and disowns a request already under way.
 * The state keeps the last answer with its query, and comparing that query with the current one
 * shows whether a search is running.
 */
import { useEffect, useState } from 'react';
import { searchLog } from '@/lib/logger.ts';
import type { MatchCounts } from './search-results.ts';

const DEBOUNCE_MS = 100;

interface Answer {
  query?: string;
  counts: MatchCounts;
  hasFailed?: boolean;
}

const NO_ANSWER: Answer = { counts: new Map() };

/** Searches the conversations when the user pauses typing. Until the new result arrives, it returns the last one. */
export function useContentSearch(workspaceId: string | null, query: string | undefined) {
  const [answer, setAnswer] = useState(NO_ANSWER);

  useEffect(() => {
    if (!workspaceId || query === undefined) return setAnswer(NO_ANSWER);
    // Clearing the timer cannot stop a request that was already sent. Without this flag, a slow
    // answer for "ab" could replace the one for "abc".
    let isSuperseded = false;
    const searchId = Date.now().toString(36);
    const search = async () => {
      searchLog.info('ipc:call', { searchId });
      const start = performance.now();
      try {
        const results = await window.appBridge.searchSessionContent(workspaceId, query, searchId);
        if (isSuperseded) return;
        const durationMs = Math.round(performance.now() - start);
        searchLog.info('ipc:received', { searchId, durationMs, resultCount: results.length });
        const counts = new Map(results.map(({ sessionId, matchCount }) => [sessionId, matchCount]));
        setAnswer({ query, counts });
        requestAnimationFrame(() => searchLog.info('render:complete', { searchId, sessionsDisplayed: counts.size }));
      } catch (error) {
        if (isSuperseded) return;
        console.error('[SessionList] Content search error:', error);
        setAnswer({ ...NO_ANSWER, query, hasFailed: true });
      }
    };
    searchLog.info('query:change', { searchId, query });
    const timer = setTimeout(search, DEBOUNCE_MS);
    return () => {
      isSuperseded = true;
      clearTimeout(timer);
    };
  }, [workspaceId, query]);

  // With an answer for "ab" and the query "abc", this is true at once, before the effect has run.
  // A failed search stores its query too, so it also ends the waiting.
  const isSearching = workspaceId !== null && query !== undefined && answer.query !== query;
  return { counts: answer.counts, isSearching, hasFailed: !isSearching && answer.hasFailed === true };
}
