import {
  activityOverlay,
  fileChangesOverlay,
  type OverlayState,
  sourceOverlay,
  turnDetailsOverlay,
} from '@zorva-agent/ui/chat/overlay-state.ts';
import type { CardMemory } from '@zorva-agent/ui/chat/reading-place.ts';
import { TurnCard } from '@zorva-agent/ui/chat/turn-card.tsx';
import { type AssistantTurn, showArrivingText } from '@zorva-agent/ui/chat/turn-utils.ts';
import { UserMessageBubble } from '@zorva-agent/ui/chat/user-message-bubble.tsx';
import { usePlatform } from '@zorva-agent/ui/context/platform.tsx';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ErrorBoundary } from '@zorva-agent/ui/ui/error-boundary.tsx';
import { memo } from 'react';
import { getSession } from '@/atoms/sessions.ts';
import { raiseWindowEvent } from '@/lib/window-events.ts';
import { AuthRequestCard } from './auth-request-card.tsx';
import { MessageBubble } from './message-bubble.tsx';
import type { ChatTurn } from './turns.ts';

/** Properties that are the same for all turns of a list. */
export interface TurnHost {
  sessionId: string;
  sessionFolderPath?: string;
  compactMode: boolean;
  /** The time when the conversation was opened. Only a sign-in card that arrives later may take the focus. */
  openedAt: number;
  /** What the turns' cards remember, by `turnKey`. */
  cardMemories: Map<string, CardMemory>;
  onShowOverlay(overlay: OverlayState | null): void;
  toggleTurn(turnId: string, isExpanded: boolean): void;
  expandedActivityGroups: ReadonlySet<string>;
  setExpandedActivityGroups(ids: ReadonlySet<string>): void;
}

interface TurnViewProps {
  turn: ChatTurn;
  host: TurnHost;
  /** True if no user message follows this turn. */
  isLatest: boolean;
  isExpanded: boolean;
  /** Set if the turn contains the searched text. */
  match?: 'current' | 'other';
}

export const TurnView = memo(function TurnView({ match, ...props }: TurnViewProps) {
  const { turn } = props;
  return (
    <div
      data-turn={turn.turnKey}
      className={cn(
        'rounded-lg ring-offset-background transition-shadow duration-200 empty:hidden',
        turn.type === 'user' ? 'mt-[16px] mb-[4px] first:mt-0' : turn.type !== 'system' && 'mt-[4px]',
        match === 'current' && 'ring-2 ring-info ring-offset-2',
        match === 'other' && 'ring-1 ring-info/30 ring-offset-2',
      )}
    >
      <ErrorBoundary name="Turn" resetKey={turn}>
        <TurnContent {...props} />
      </ErrorBoundary>
    </div>
  );
});

const TurnContent = memo(function TurnContent({ turn, ...props }: TurnViewProps) {
  const { onOpenFile, onOpenUrl } = usePlatform();
  const { host, isLatest } = props;
  switch (turn.type) {
    case 'user':
      return turn.message.notice ? (
        <MessageBubble message={{ ...turn.message, content: turn.message.notice }} />
      ) : (
        <UserMessageBubble
          {...turn.message}
          onFileClick={onOpenFile}
          onUrlClick={onOpenUrl}
          compactMode={host.compactMode}
        />
      );
    case 'system':
      return <MessageBubble message={turn.message} />;
    case 'auth-request':
      return (
        <AuthRequestCard
          message={turn.message}
          sessionId={host.sessionId}
          isInteractive={isLatest}
          isNew={turn.timestamp >= host.openedAt}
        />
      );
    case 'assistant':
      return <AgentTurn turn={turn} {...props} />;
  }
});

function AgentTurn({ turn, host, isLatest, isExpanded }: TurnViewProps & { turn: Extract<ChatTurn, AssistantTurn> }) {
  const { onOpenFile, onOpenUrl } = usePlatform();
  const { sessionId, sessionFolderPath, compactMode, onShowOverlay } = host;
  const { turnId, activities } = turn;
  const memory = host.cardMemories.get(turn.turnKey) ?? {};
  host.cardMemories.set(turn.turnKey, memory);
  return (
    <TurnCard
      {...showArrivingText(turn)}
      showsProgress={false}
      sessionFolderPath={sessionFolderPath}
      compactMode={compactMode}
      isExpanded={isExpanded}
      memory={memory}
      onOpenFile={onOpenFile}
      onOpenUrl={onOpenUrl}
      onExpandedChange={(isOpen) => host.toggleTurn(turnId, isOpen)}
      expandedActivityGroups={host.expandedActivityGroups}
      onExpandedActivityGroupsChange={host.setExpandedActivityGroups}
      isLastResponse={isLatest}
      onAcceptPlan={() => raiseWindowEvent('zorva:approve-plan', { sessionId, text: 'Plan approved, please execute.' })}
      onAcceptPlanWithCompact={() => {
        const planPath = getSession(sessionId)?.messages.findLast(({ role }) => role === 'plan')?.planPath;
        raiseWindowEvent('zorva:approve-plan-with-compact', { sessionId, planPath });
      }}
      onPopOut={(text) => onShowOverlay(sourceOverlay(text))}
      onOpenDetails={() => onShowOverlay(turnDetailsOverlay(turn))}
      onOpenActivityDetails={(activity) => onShowOverlay(activityOverlay(activity, activities))}
      onOpenMultiFileDiff={() => onShowOverlay(fileChangesOverlay(activities))}
    />
  );
}
