/*
 * Checks the functions behind the session list without drawing the list: filters, groups by day,
 * short times, title scores, ranking, the split of search results and the marking of matches.
 * Results are mostly reduced to a short string, such as ids joined by spaces, so that one
 * comparison covers both the content and the order. The sessions come from a small factory, and
 * changes to the clock or the environment are undone after each test.
 */
import { getDefaultLabelConfig } from '@zorva-agent/shared/labels';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, test, vi } from 'vitest';
import { createSessionMatcher } from '@/atoms/session-filter.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import type { FilterMode } from '@/atoms/view-filters.ts';
import { fuzzyScore } from '@/lib/fuzzy.ts';
import { highlightMatch } from '@/lib/highlight-match.tsx';
import type { SessionFilter } from '../../../shared/navigation.ts';
import { formatShortDistance, groupSessionsByDate } from './dates.ts';
import { rankSessions, splitResults } from './search-results.ts';

/**
 * The given fields are spread last and so replace the defaults. A test names only the fields that
 * matter to it.
 */
const session = (id: string, fields: Partial<SessionMeta> = {}): SessionMeta => ({
  id,
  workspaceId: 'w',
  workspaceName: 'W',
  lastMessageAt: 0,
  isProcessing: false,
  ...fields,
});
const idsOf = (sessions: SessionMeta[]) => sessions.map(({ id }) => id).join(' ');

// This also runs after a failed test, so a fixed clock or time zone cannot reach the tests that
// follow.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * Only `old` is archived, but it is also flagged, unread and labelled `bug`. So the cases for
 * those filters check at the same time that archived sessions stay out of them.
 */
const sessions = [
  session('new'),
  session('parent', { labels: ['development'], sessionStatus: 'todo' }),
  session('code', { labels: ['code', 'priority::3'], sessionStatus: 'done', isFlagged: true }),
  session('bug', { labels: ['bug'], sessionStatus: 'backlog', hasUnread: true }),
  session('ghost', { labels: ['ghost'], sessionStatus: 'done' }),
  session('old', { labels: ['bug'], isArchived: true, isFlagged: true, hasUnread: true }),
];
const all: SessionFilter = { kind: 'allSessions' };
type Chips = Record<string, FilterMode>;

test.each<[SessionFilter, Chips, Chips, string]>([
  [all, {}, {}, 'new parent code bug ghost'],
  [{ kind: 'flagged' }, {}, {}, 'code'],
  [{ kind: 'archived' }, {}, {}, 'old'],
  [{ kind: 'archived' }, { todo: 'exclude' }, {}, ''],
  [{ kind: 'state', stateId: 'todo' }, {}, {}, 'new parent'],
  [{ kind: 'label', labelId: 'development' }, {}, {}, 'parent code bug'],
  [{ kind: 'label', labelId: 'priority' }, {}, {}, 'code'],
  [{ kind: 'label', labelId: '__all__' }, { done: 'include' }, {}, 'code ghost'],
  [{ kind: 'view', viewId: 'unread' }, {}, {}, 'bug'],
  [{ kind: 'view', viewId: '__all__' }, {}, {}, 'bug'],
  [{ kind: 'view', viewId: 'gone' }, {}, {}, ''],
  [all, { todo: 'include', backlog: 'include' }, {}, 'new parent bug'],
  [all, {}, { development: 'include', code: 'exclude' }, 'parent bug'],
  [all, { done: 'exclude' }, { development: 'exclude' }, 'new'],
])('%j with the chips %j and %j lists: %s', (filter, statuses, labels, listed) => {
  const matches = createSessionMatcher(filter, {
    chips: { statuses: new Map(Object.entries(statuses)), labels: new Map(Object.entries(labels)) },
    labels: getDefaultLabelConfig().labels,
    // A simple replacement for the evaluation of views: unread sessions are in the view `unread`,
    // all others in none. No session is ever in `gone`, so that case lists nothing.
    evaluateViews: ({ hasUnread }) => (hasUnread ? [{ id: 'unread', name: '', expression: '' }] : []),
  });
  expect(idsOf(sessions.filter(matches))).toBe(listed);
});

test('sessions are grouped by local day, and the same date in two years gives two groups', () => {
  // Without fake timers, this changes only the date and leaves real timers running.
  vi.setSystemTime(new Date('2026-01-05T12:00'));
  // Times without a zone are read as local time, so the test holds in every time zone. 23:59 and
  // 00:00 are the two ends of yesterday and must share a group.
  const times = ['2026-01-05T00:01', '2026-01-04T23:59', '2026-01-04T00:00', '2025-12-19T09:00', '2024-12-19T09:00'];
  const groups = groupSessionsByDate(times.map((time) => session(time, { lastMessageAt: Date.parse(time) })));
  // The last two labels are equal, so a label alone cannot identify a group.
  expect(groups.map((group) => `${group.label}: ${group.sessions.length}`)).toEqual([
    '今日: 1',
    '昨日: 2',
    'Dec 19: 1',
    'Dec 19: 1',
  ]);
});

test('the time since the last message is rounded down', () => {
  vi.stubEnv('TZ', 'UTC');
  const day = 86_400;
  // The values lie around the limits: 59 seconds stay `59s`, 60 become `1m`. 5400 seconds are one
  // and a half hours and give `1h`, also if they lie in the future. One second less than 30 days
  // is `29d`. 359 days are still `11mo`, but 362 are `1y`, although a calendar year is longer.
  const seconds = [59, 60, 5400, -5400, 47 * 3600, 30 * day - 1, 30 * day, 359 * day, 362 * day, 730 * day];
  // The same `now` is used for the instants and for the comparison, so time that passes during the
  // test cannot turn `59s` into `1m`.
  const now = Date.now();
  expect(seconds.map((ago) => formatShortDistance(now - ago * 1000, now)).join(' ')).toBe(
    '59s 1m 1h 1h 1d 29d 1mo 11mo 1y 2y',
  );
});

// Case is ignored and other words may stand between the words of the query, but their order
// counts. Quotes ask for adjacent words. A full-width space separates words too.
test.each([
  ['Fix the login page', 'FIX page', 1],
  ['Fix the login page', 'page fix', 0],
  ['Fix the login page', '"fix page"', 0],
  ['ログイン画面の修正', '画面　修正', 1],
  ['😀 party', '😀', 0],
])('the title %j scores for %j: %i', (title, query, score) => expect(fuzzyScore(title, query)).toBe(score));

test('a matching title ranks first, even without a match in the text; then the number of matches and the time decide', () => {
  const found = ['few', 'newer', 'older', 'none'].map((id) => session(id));
  const titled = [session('title', { name: 'Release' }), session('both', { name: 'A release' })];
  // `unknown` has matches but no session in the list, and `none` has a session but no match, so
  // neither may appear in the result.
  const counts = new Map(Object.entries({ few: 1, newer: 9, older: 9, both: 1, unknown: 50 }));
  // `newer` and `older` both have 9 matches and keep their input order, because the sort is
  // stable.
  expect(idsOf(rankSessions([...found, ...titled], 'release', counts))).toBe('both title newer older few');
});

test('the two sections of search results together contain only the hundred best sessions', () => {
  // Ranks 98, 99 and 100 are flagged, but rank 100 is the 101st session and is cut off before the
  // split. That leaves `98 99` in the view and ranks 0 to 97 outside it.
  const ranked = Array.from({ length: 101 }, (_, rank) => session(`${rank}`, { isFlagged: rank >= 98 }));
  const { matchingFilterItems, otherResultItems, exceededSearchLimit } = splitResults(
    ranked,
    ({ isFlagged }) => isFlagged === true,
  );
  expect([idsOf(matchingFilterItems), otherResultItems.length, exceededSearchLimit]).toEqual(['98 99', 98, true]);
  // Exactly 100 sessions remain here, which does not yet exceed the limit.
  expect(splitResults(ranked.slice(1)).exceededSearchLimit).toBe(false);
});

// `İ` becomes longer in lower case, so positions found in a lower-case copy would put the mark in
// the wrong place. The dot in `a.b` must match only a dot, and a query of spaces marks nothing.
test.each([
  ['Plan a plan', 'PLAN', '[Plan] a [plan]'],
  ['İİ trip', 'trip', 'İİ [trip]'],
  ['a.b axb c\\(', 'a.b', '[a.b] axb c\\('],
  ['a  b', '  ', 'a  b'],
])('%j with %j marked', (text, query, marked) => {
  const html = renderToStaticMarkup(highlightMatch(text, query));
  // The lazy patterns keep two marks in one text apart, and the attributes of the mark element do
  // not affect the test.
  expect(html.replace(/<mark.*?>(.*?)<\/mark>/g, '[$1]')).toBe(marked);
});
