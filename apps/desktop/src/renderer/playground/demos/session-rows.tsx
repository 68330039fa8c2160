/*
 * Previews session list rows, one alone or several under a search header, using a handful of
 * sample sessions. The search preview filters the samples by title and hands each match to Row,
 * which puts the session in the store and draws what the store returns. Row actions are logged
 * instead of opening or renaming anything through these handlers.
 */
import { NothingFound } from '@/components/session-list/empty-list.tsx';
import { type RowHandlers, SessionItem } from '@/components/session-list/session-item.tsx';
import { SessionListSectionHeader } from '@/components/session-list/session-list.tsx';
import { SessionSearchHeader } from '@/components/session-list/session-search-header.tsx';
import { getSessionTitle } from '@/lib/session-title.ts';
import type { Session } from '../../../shared/types.ts';
import { log, logs } from '../log.ts';
import { secondsAgo } from '../samples/activities.ts';
import { sampleSession } from '../samples/workspace.ts';
import { useSampleSession } from './use-sample-session.ts';

/**
 * Takes the age in minutes and converts it to seconds for secondsAgo: 30 becomes 1800. The times
 * are fixed when the module loads. Extra fields are spread last and may replace the name or the
 * time.
 */
const session = (id: string, name: string, minutesAgo: number, fields: Partial<Session>) =>
  sampleSession(id, { name, lastMessageAt: secondsAgo(minutesAgo * 60), ...fields });

/**
 * Ordered from newest to oldest. The samples differ in status, flags, labels and processing state,
 * so one list shows several row styles.
 */
export const sampleSessions = [
  session('session-1', 'Fix authentication bug in login flow', 5, {
    sessionStatus: 'in-progress',
    hasUnread: true,
    isFlagged: true,
  }),
  session('session-2', 'Implement search functionality', 30, {
    sessionStatus: 'todo',
    labels: ['feature', 'priority::high'],
  }),
  session('session-3', 'Review pull request #42', 60, { sessionStatus: 'done', isProcessing: true }),
  session('session-4', 'Debug API response handling', 120, { sessionStatus: 'todo' }),
];

/**
 * Press and rename report the id in the log; key and focus events are accepted and do nothing.
 */
const handlers: RowHandlers = {
  onPress: (id) => log('Select session:', id),
  onRename: ({ id }) => log('Rename session:', id),
  onKeyDown() {},
  onFocus() {},
};

interface RowProps {
  item: Session;
  isSelected: boolean;
  searchQuery: string;
  chatMatchCount: number;
}

/**
 * A lone row is also the first of its group, so that flag is set here instead of being a property.
 */
export function SessionItemPreview(props: RowProps) {
  return (
    <div role="grid" aria-label="Sessions" className="w-[320px]">
      <Row {...props} isFirstInGroup />
    </div>
  );
}

interface SessionListSearchPreviewProps extends Pick<RowProps, 'searchQuery' | 'chatMatchCount'> {
  showSearchInput: boolean;
  isSearching: boolean;
  /**
   * Counts within the filtered rows, from 0. Narrowing the query can thus move the selection to
   * another session, and an index past the end selects no row.
   */
  selectedIndex: number;
  showNoResults: boolean;
  /**
   * Replaces the number of listed rows in the header. A given 0 is kept, because ?? falls back
   * just for null and undefined.
   */
  resultCount?: number;
}

export function SessionListSearchPreview(props: SessionListSearchPreviewProps) {
  const { searchQuery, chatMatchCount, showSearchInput, isSearching, selectedIndex, showNoResults, resultCount } =
    props;
  // Lower-cases both sides, so "API" and "api" find the same rows. An empty query matches every
  // title.
  const matches = (item: Session) => getSessionTitle(item).toLowerCase().includes(searchQuery.toLowerCase());
  // Forcing the empty state also empties the list, so the header reports 0 unless resultCount says
  // otherwise.
  const listed = showNoResults ? [] : sampleSessions.filter(matches);
  return (
    <div className="flex h-[480px] w-[320px] flex-col rounded-[12px] border bg-background pt-2">
      {showSearchInput && (
        <SessionSearchHeader
          readOnly
          searchQuery={searchQuery}
          isSearching={isSearching}
          resultCount={resultCount ?? listed.length}
        />
      )}
      {showNoResults ? (
        <NothingFound onClear={logs('Clear search')} />
      ) : (
        <div role="grid" aria-label="Sessions" className="min-h-0 overflow-y-auto">
          <SessionListSectionHeader>Today</SessionListSectionHeader>
          {listed.map((item, index) => (
            <Row
              key={item.id}
              item={item}
              isFirstInGroup={index === 0}
              isSelected={index === selectedIndex}
              searchQuery={searchQuery}
              chatMatchCount={chatMatchCount}
            />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Shows a row of the session list. Adds the session to the store first, because the row's menus read and change it
 * there.
 */
function Row({ item, ...props }: RowProps & { isFirstInGroup: boolean }) {
  // The hook runs once per session id, which is why a row is its own component and not markup
  // inside the map. Until the store has an entry nothing is drawn. Drawing the returned value
  // rather than item lets changes made by the menus appear.
  const meta = useSampleSession(item.id, item);
  return meta && <SessionItem {...props} item={meta} handlers={handlers} isActive isInMultiSelect={false} />;
}
