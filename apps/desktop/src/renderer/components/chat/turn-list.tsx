import { CHAT_LAYOUT } from '@zorva-agent/ui/chat/layout.ts';
import type { OverlayState } from '@zorva-agent/ui/chat/overlay-state.ts';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue, useSetAtom } from 'jotai';
import { memo, useEffect, useEffectEvent, useLayoutEffect, useMemo, useState } from 'react';
import { useAction } from '@/actions/index.ts';
import { chatMatchInfoAtom, isSearchActiveAtom, searchQueryAtom } from '@/atoms/search.ts';
import { cardMemoriesAtomFamily, sessionMessagesAtomFamily, sessionMetaAtomFamily } from '@/atoms/sessions.ts';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { ProcessingIndicator } from './processing-indicator.tsx';
import { useTurnCardExpansion } from './turn-card-expansion.ts';
import { type TurnHost, TurnView } from './turn-view.tsx';
import { createTurnGrouper } from './turns.ts';
import { type ChatSearch, useChatSearch } from './use-chat-search.ts';
import { useTurnWindow } from './use-turn-window.ts';
import './chat.css';

interface TurnListProps {
  sessionId: string;
  compactMode: boolean;
  onShowOverlay(overlay: OverlayState | null): void;
}

/**
 * The scrolling list of a session's turns. Use the session's id as its React key, so that each session gets a new list.
 */
export const TurnList = memo(function TurnList({ sessionId, compactMode, onShowOverlay }: TurnListProps) {
  const session = useAtomValue(sessionMetaAtomFamily(sessionId));
  const messages = useAtomValue(sessionMessagesAtomFamily(sessionId));
  const [groupTurns] = useState(createTurnGrouper);
  const turns = groupTurns(messages, session?.isProcessing);
  const { viewportRef, listRef, firstDrawn, showOlder, followEnd, reveal } = useTurnWindow(turns.length);

  const isSearching = useAtomValue(isSearchActiveAtom) && !compactMode;
  const query = useAtomValue(searchQueryAtom);
  const search = useChatSearch({ query: isSearching ? query : '', turns, listRef, onReveal: reveal });

  const lastUserIndex = turns.findLastIndex((turn) => turn.type === 'user');
  const lastUserTurn = turns[lastUserIndex];
  const sentId = lastUserTurn?.type === 'user' && lastUserTurn.message.isPending && lastUserTurn.message.id;
  const onSent = useEffectEvent(followEnd);
  useLayoutEffect(() => {
    if (sentId) onSent();
  }, [sentId]);

  const { expandedTurns, ...expansion } = useTurnCardExpansion(sessionId);
  const { toggleTurn, expandedActivityGroups, setExpandedActivityGroups } = expansion;
  const [openedAt] = useState(Date.now);
  const cardMemories = useAtomValue(cardMemoriesAtomFamily(sessionId));
  const sessionFolderPath = session?.sessionFolderPath;
  const host = useMemo(
    (): TurnHost => ({
      sessionId,
      sessionFolderPath,
      compactMode,
      openedAt,
      cardMemories,
      onShowOverlay,
      toggleTurn,
      expandedActivityGroups,
      setExpandedActivityGroups,
    }),
    [
      sessionId,
      sessionFolderPath,
      compactMode,
      openedAt,
      cardMemories,
      onShowOverlay,
      toggleTurn,
      expandedActivityGroups,
      setExpandedActivityGroups,
    ],
  );

  return (
    <div data-conversation className="relative min-h-0 flex-1 [container-type:size]">
      <ScrollArea viewportRef={viewportRef} className="chat-edges h-full">
        <div
          ref={listRef}
          className={cn(
            'chat-enter flex flex-col gap-2',
            CHAT_LAYOUT.maxWidth,
            compactMode ? 'px-3 py-6' : CHAT_LAYOUT.containerPadding,
          )}
        >
          {firstDrawn > 0 && (
            <button
              type="button"
              onClick={showOlder}
              className="focus-ring self-center rounded-md px-2 py-2 text-xs text-muted-foreground select-none [overflow-anchor:none]"
            >
              ↑ Scroll up for earlier messages ({firstDrawn} more)
            </button>
          )}
          {turns.slice(firstDrawn).map((turn, index) => (
            <TurnView
              key={turn.turnKey}
              turn={turn}
              host={host}
              isLatest={firstDrawn + index > lastUserIndex}
              isExpanded={turn.type === 'assistant' && expandedTurns.has(turn.turnId)}
              match={
                turn.turnKey === search.currentTurnKey
                  ? 'current'
                  : search.matchingTurnKeys.has(turn.turnKey)
                    ? 'other'
                    : undefined
              }
            />
          ))}
          {/* The line keeps its place, so that the text does not move when the agent starts or ends. */}
          <div className="h-7">
            {session?.isProcessing && (
              <ProcessingIndicator startTime={lastUserTurn?.timestamp} statusMessage={session.currentStatus?.message} />
            )}
          </div>
        </div>
      </ScrollArea>
      {compactMode && turns.length === 0 && (
        <div className="pointer-events-none absolute inset-0 flex flex-col items-center justify-center gap-1 text-muted-foreground select-none">
          <p className="text-sm">What would you like to change?</p>
          <p className="text-xs opacity-70">Just describe it — I'll handle the rest</p>
        </div>
      )}
      {isSearching && <MatchControls {...search} />}
    </div>
  );
});

/** Reports the number of matches to the search box, and handles its shortcuts. */
function MatchControls({ count, index, step }: ChatSearch) {
  const report = useSetAtom(chatMatchInfoAtom);
  useEffect(() => {
    report({ count, index });
    return () => report({ count: 0, index: 0 });
  }, [count, index, report]);
  useAction('chat.nextSearchMatch', () => step(1), { enabled: () => count > 0 });
  useAction('chat.prevSearchMatch', () => step(-1), { enabled: () => count > 0 });
  return null;
}
