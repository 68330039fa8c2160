import type { SessionMatcher } from '@/atoms/session-filter.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import { fuzzyScore } from '@/lib/fuzzy.ts';
import { getSessionTitle } from '@/lib/session-title.ts';

export const MIN_QUERY_LENGTH = 2;
export const MAX_SEARCH_RESULTS = 100;

/** The number of matches in each session's conversation. */
export type MatchCounts = ReadonlyMap<string, number>;

interface SearchResults {
  matchingFilterItems: SessionMeta[];
  otherResultItems: SessionMeta[];
  exceededSearchLimit: boolean;
}

/**
 * Returns the sessions whose title matches first, and then those with the most matches. Equal sessions keep their
 * order.
 */
export function rankSessions(sessions: SessionMeta[], query: string, counts: MatchCounts): SessionMeta[] {
  return sessions
    .map((session) => ({
      session,
      titleScore: fuzzyScore(getSessionTitle(session), query),
      count: counts.get(session.id) ?? 0,
    }))
    .filter(({ session, titleScore }) => titleScore > 0 || counts.has(session.id))
    .toSorted((a, b) => b.titleScore - a.titleScore || b.count - a.count)
    .map(({ session }) => session);
}

/** Splits the best results into those in the current view and all others. Without a matcher, all are in the view. */
export function splitResults(ranked: SessionMeta[], isInView: SessionMatcher = () => true): SearchResults {
  const results: SearchResults = {
    matchingFilterItems: [],
    otherResultItems: [],
    exceededSearchLimit: ranked.length > MAX_SEARCH_RESULTS,
  };
  for (const session of ranked.slice(0, MAX_SEARCH_RESULTS)) {
    (isInView(session) ? results.matchingFilterItems : results.otherResultItems).push(session);
  }
  return results;
}
