/*
 * Defines two playground entries for how search looks in the session list: one for the list with
 * its search bar, one for a single row. The search states are set by hand through props, so the
 * query, the match count and the result count are independent values that a variant must choose to
 * fit together. The previews and sample sessions come from the demos.
 */
import { sampleSessions, SessionItemPreview, SessionListSearchPreview } from '../demos/session-rows.tsx';
import { defineEntry, number, text, toggle } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Limits shared by the match count controls of both entries, so that they accept the same range, 0
 * to 50 in whole steps.
 */
const MATCH_COUNTS = { min: 0, max: 50, step: 1 };
const WITH_BADGE = 'Selected session with yellow match count badge';

/**
 * `resultCount` starts as undefined, which differs from 0: undefined means that no explicit count
 * is given, while "No Results" passes 0 and also sets `showNoResults`. `selectedIndex` counts from
 * 0, so its limit of 3 stands for the fourth session.
 */
export const sessionListComponents: ComponentEntry[] = [
  defineEntry({
    id: 'session-list-search',
    name: 'SessionList Search States',
    category: 'Session List',
    description: 'Session list search UI showing title matching and yellow match count badge',
    component: SessionListSearchPreview,
    props: {
      searchQuery: text('', 'Current search query text', 'Search...'),
      showSearchInput: toggle(true, 'Show the search input bar'),
      isSearching: toggle(false, 'Show loading spinner while searching'),
      selectedIndex: number(0, 'Index of selected session (0-based)', { min: 0, max: 3, step: 1 }),
      chatMatchCount: number(0, 'Number of matches in chat (shows yellow badge)', MATCH_COUNTS),
      showNoResults: toggle(false, 'Show empty/no results state'),
      resultCount: number(undefined, 'Explicit result count to display', { min: 0, max: 999, step: 1 }),
    },
    variants: [
      {
        name: 'Default (No Search)',
        description: 'Normal session list without search active',
        props: { showSearchInput: false },
      },
      { name: 'Search Active', description: 'Search input visible, no query yet', props: {} },
      {
        name: 'Title Match Highlight',
        description: 'Search query matching session titles',
        props: { searchQuery: 'auth', resultCount: 2 },
      },
      {
        name: 'With Match Badge',
        description: WITH_BADGE,
        props: { searchQuery: 'auth', chatMatchCount: 5, resultCount: 47 },
      },
      {
        name: 'Searching (Loading)',
        description: 'Content search in progress',
        props: { searchQuery: 'complex query', isSearching: true },
      },
      {
        name: 'No Results',
        description: 'Search returned no matches',
        props: { searchQuery: 'xyznonexistent', showNoResults: true, resultCount: 0 },
      },
    ],
  }),
  defineEntry({
    id: 'session-item-search',
    name: 'SessionItem Search States',
    category: 'Session List',
    description: 'Individual session item showing search-related visual states',
    component: SessionItemPreview,
    props: {
      searchQuery: text('', 'Search query for highlighting', 'Search...'),
      isSelected: toggle(false, 'Whether this session is selected'),
      chatMatchCount: number(0, 'Number of matches (shows yellow badge)', MATCH_COUNTS),
    },
    variants: [
      { name: 'Default', description: 'Normal state without search', props: {} },
      { name: 'Title Highlighted', description: 'Search query highlights in title', props: { searchQuery: 'auth' } },
      {
        name: 'Selected with Match Badge',
        description: WITH_BADGE,
        props: { searchQuery: 'auth', isSelected: true, chatMatchCount: 5 },
      },
    ],
    // The row has no control for its session, so the three variants show the first sample.
    // Reordering `sampleSessions` changes what this entry displays.
    mockData: () => ({ item: sampleSessions[0] }),
  }),
];
