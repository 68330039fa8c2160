/*
 * Draws one session as a row with its title, state, badges, time, status button and menus. The row
 * does not know the selection itself: the list passes it in as props, and the row reports presses,
 * keys and focus back through the shared handlers. Status changes take a shorter path, from the
 * popover of the status button directly to the session commands. Popovers are children of the row
 * in React but not in the page, so several handlers here check or stop events that would otherwise
 * reach the row by mistake.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { useAtomValue } from 'jotai';
import { memo, useState, type KeyboardEvent, type MouseEvent } from 'react';
import { getHotkeyDisplay } from '@/actions/index.ts';
import { pendingPermissionAtomFamily } from '@/atoms/questions.ts';
import { setSessionStatus } from '@/atoms/session-commands.ts';
import { getSessionSessionStatus } from '@/atoms/session-filter.ts';
import type { SessionMeta } from '@/atoms/sessions.ts';
import { changeWithUndo } from '@/components/entities/session-actions.ts';
import { SessionMenu } from '@/components/entities/session-menu.tsx';
import { SessionStatusMenu } from '@/components/entities/session-status-menu.tsx';
import { StatusGlyph } from '@/components/entities/session-statuses.tsx';
import { ListBadge, ListRow, ListRowTitle } from '@/components/ui/list-row.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '@/components/ui/popover.tsx';
import { itemElementId } from '@/hooks/keyboard/use-roving-tab-index.ts';
import { highlightMatch } from '@/lib/highlight-match.tsx';
import { getSessionTitle } from '@/lib/session-title.ts';
import { BatchSessionMenu } from './batch-session-menu.tsx';
import { RelativeTime } from './relative-time.tsx';
import { SessionBadges } from './session-badges.tsx';

/**
 * This merges with React's own interface, so that JSX accepts the attribute. The type parameter
 * must stay although it is not used here, because merged declarations of an interface need the
 * same type parameters.
 */
declare module 'react' {
  interface HTMLAttributes<T> {
    /**
     * Makes the browser record when the element's text first appears. At this moment, the benchmark of the
     * application's start ends.
     */
    elementtiming?: string;
  }
}

/**
 * The handlers that all rows share. They stay the same object as long as the list exists, so that a row is only redrawn
 * if its own data changes.
 */
export interface RowHandlers {
  /**
   * Called on mouse-down, not on click, and for every mouse button, as the row does not check
   * which one was pressed.
   */
  onPress(sessionId: string, event: MouseEvent): void;
  /**
   * Gets no session, unlike the other handlers; only the event itself can tell which row it came
   * from.
   */
  onKeyDown(event: KeyboardEvent<HTMLElement>): void;
  onFocus(sessionId: string): void;
  /**
   * Gets the whole session and not only its id, because the rename dialog starts with the current
   * title.
   */
  onRename(session: SessionMeta): void;
}

interface SessionItemProps {
  item: SessionMeta;
  handlers: RowHandlers;
  isFirstInGroup: boolean;
  /** Set for the one row that can be reached with Tab. */
  isActive: boolean;
  isSelected: boolean;
  /**
   * The list sets this only while more than one session is selected. The context menu is then the
   * one for the whole batch instead of the row's own.
   */
  isInMultiSelect: boolean;
  searchQuery?: string;
  /**
   * Undefined outside a search, and for a session that was found by its title alone. Neither
   * undefined nor 0 gives a badge.
   */
  chatMatchCount?: number;
}

/**
 * memo compares each prop by identity. So `item` must stay the same object while the session is
 * unchanged, and a new prop with an object or function made during the list's render would redraw
 * all rows each time.
 */
export const SessionItem = memo(function SessionItem({
  item,
  handlers,
  isFirstInGroup,
  isActive,
  isSelected,
  isInMultiSelect,
  searchQuery = '',
  chatMatchCount,
}: SessionItemProps) {
  // A pending permission comes first in the state shown below the title: it hides the spinner, and
  // the spinner hides the unread badge. A session that is processing and waits for permission
  // therefore shows only the permission badge.
  const isWaiting = useAtomValue(pendingPermissionAtomFamily(item.id)) !== undefined;
  const menu = <SessionMenu sessionId={item.id} onRename={() => handlers.onRename(item)} />;
  // The time is left out if lastMessageAt is missing or 0. The conversion with Boolean matters for
  // 0, because React would draw the bare number as text.
  return (
    <ListRow
      role="row"
      data-session-id={item.id}
      isFirst={isFirstInGroup}
      isSelected={isSelected}
      isMarked={isInMultiSelect}
      avatar={<StatusButton session={item} />}
      menu={menu}
      contextMenu={isInMultiSelect ? <BatchSessionMenu /> : menu}
      accessory={chatMatchCount ? <MatchBadge count={chatMatchCount} isSelected={isSelected} /> : undefined}
      buttonProps={{
        id: itemElementId(item.id),
        tabIndex: isActive ? 0 : -1,
        'aria-selected': isSelected || isInMultiSelect,
        className: 'scroll-my-10',
        // React also passes on events from the badges' popovers, which are elsewhere in the page. These are ignored.
        onMouseDown: (event) => {
          // Elements inside the button count as well, because a press usually lands on the title
          // or another child and not on the button itself.
          if (event.target instanceof Node && event.currentTarget.contains(event.target))
            handlers.onPress(item.id, event);
        },
        // Stricter than for the mouse: a key pressed while a badge has the focus belongs to that
        // badge and must not also move through the list.
        onKeyDown: (event) => event.target === event.currentTarget && handlers.onKeyDown(event),
        // Focus events bubble in React. Without this check, focus on a control within the row
        // would be reported as focus on the row.
        onFocus: (event) => event.target === event.currentTarget && handlers.onFocus(item.id),
      }}
    >
      <ListRowTitle elementtiming="session-title" className={cn(item.isAsyncOperationOngoing && 'animate-shimmer')}>
        {highlightMatch(getSessionTitle(item), searchQuery)}
      </ListRowTitle>
      <span className="flex h-[18px] w-full items-center gap-1.5">
        {isWaiting ? (
          <ListBadge className="bg-info-text text-background">許可待ち</ListBadge>
        ) : item.isProcessing ? (
          <Spinner className="text-[10px] text-foreground/70" />
        ) : (
          item.hasUnread && <ListBadge className="bg-accent text-background">新着</ListBadge>
        )}
        <SessionBadges session={item} />
        {Boolean(item.lastMessageAt) && <RelativeTime instant={item.lastMessageAt} />}
      </span>
    </ListRow>
  );
});

/**
 * The open state is held here, because choosing an entry has to close the popover from code.
 */
function StatusButton({ session }: { session: SessionMeta }) {
  const [isOpen, setOpen] = useState(false);
  const statusId = getSessionSessionStatus(session);
  // The change has already started when this runs, since the argument is evaluated before the
  // call. The popover closes at once and does not wait for the result.
  const choose = (change: Promise<unknown>) => {
    setOpen(false);
    void change;
  };
  return (
    <Popover modal open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        tabIndex={-1}
        aria-label="Change todo state"
        aria-haspopup="menu"
        className="flex size-5 items-center justify-center rounded-full outline-none hover:bg-foreground/8 data-[state=open]:bg-foreground/8"
        onContextMenu={openNoMenu}
      >
        <StatusGlyph statusId={statusId} />
      </PopoverTrigger>
      <PopoverContent
        aria-label="ステータス"
        align="start"
        sideOffset={4}
        className="w-auto p-0"
        onContextMenu={openNoMenu}
      >
        <SessionStatusMenu
          activeState={statusId}
          isArchived={session.isArchived}
          onSelect={(chosen) => choose(setSessionStatus(session.id, chosen))}
          onArchive={() => choose(changeWithUndo('archive', session.id))}
          onUnarchive={() => choose(changeWithUndo('unarchive', session.id))}
        />
      </PopoverContent>
    </Popover>
  );
}

function MatchBadge({ count, isSelected }: { count: number; isSelected: boolean }) {
  // The keys come from the action definitions, so the hint has no key names of its own that could
  // differ from them.
  const next = getHotkeyDisplay('chat.nextSearchMatch');
  const previous = getHotkeyDisplay('chat.prevSearchMatch');
  return (
    <Hint label={`Matches found (${next} next, ${previous} prev)`}>
      <ListBadge
        data-slot="match-count"
        className={cn(
          'mt-0.5 min-w-5 justify-center border text-foreground tabular-nums',
          isSelected ? 'border-yellow-500/70 bg-yellow-300/50' : 'border-yellow-500/25 bg-yellow-300/15',
        )}
      >
        {count}
      </ListBadge>
    </Hint>
  );
}

/**
 * Used for the status button and its popover. Without it, a right click on either would travel up
 * to the row and open the session's context menu.
 */
function openNoMenu(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
