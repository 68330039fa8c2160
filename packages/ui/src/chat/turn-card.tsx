import { Ellipsis, FileDiff, ListTree } from 'lucide-react';
import { memo, type ReactNode, useEffect, useRef, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { toggled } from '../lib/sets.ts';
import { useStableCallback } from '../lib/use-stable-callback.ts';
import { changesFiles } from '../tools/file-changes.ts';
import { IconButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import { Chevron, Collapse } from '../ui/collapse.tsx';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '../ui/styled-dropdown.tsx';
import { ActivityList } from './activity-list.tsx';
import { type DisplayMode, RowChip, ThinkingRow } from './activity-row.tsx';
import type { CardMemory } from './reading-place.ts';
import { ResponseCard } from './response-card.tsx';
import { TodoListView } from './todo-list.tsx';
import { getTurnPhase, getTurnPreviewTitle, hasNothingToShow, shouldShowThinkingIndicator } from './turn-status.ts';
import type { ActivityItem, AssistantTurn } from './turn-utils.ts';
import { useShownTexts } from './use-shown-texts.ts';

export interface TurnCardProps extends Omit<AssistantTurn, 'type' | 'timestamp'> {
  sessionId?: string;
  /** File paths are shown relative to this folder. */
  sessionFolderPath?: string;
  /**
   * Whether the list of activities is open. If this is undefined, the card stores the state itself.
   * `expandedActivityGroups` works in the same way.
   */
  isExpanded?: boolean;
  defaultExpanded?: boolean;
  onExpandedChange?: (isExpanded: boolean) => void;
  expandedActivityGroups?: ReadonlySet<string>;
  onExpandedActivityGroupsChange?: (ids: Set<string>) => void;
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  onPopOut?: (text: string) => void;
  onOpenDetails?: () => void;
  onOpenActivityDetails?: (activity: ActivityItem) => void;
  onOpenMultiFileDiff?: () => void;
  /** Whether the menu offers to show the changes. By default, this depends on `activities`. */
  hasEditOrWriteActivities?: boolean;
  renderActionsMenu?: () => ReactNode;
  onAcceptPlan?: () => void;
  onAcceptPlanWithCompact?: () => void;
  /** Only the last response offers to accept its plan. */
  isLastResponse?: boolean;
  displayMode?: DisplayMode;
  animateResponse?: boolean;
  compactMode?: boolean;
  /** Lets the card return to the same place when its conversation is opened again. */
  memory?: CardMemory;
  /** If false, the card does not show that the agent is busy, because the host shows it. */
  showsProgress?: boolean;
}

/** The list scrolls to its end after this time, when its opening animation is over. */
const SCROLL_DELAY_MS = 260;

/**
 * A finished turn is redrawn only when one of these changes. New callbacks are ignored, because they are expected to do
 * the same as the old ones.
 */
const DRAWN_PROPS = [
  'turnId',
  'activities',
  'response',
  'intent',
  'todos',
  'isExpanded',
  'expandedActivityGroups',
  'isLastResponse',
  'displayMode',
  'sessionFolderPath',
] as const;

export const TurnCard = memo(
  function TurnCard(props: TurnCardProps) {
    return (
      <ErrorBoundary name="TurnCard" resetKey={props.activities}>
        <TurnParts {...props} />
      </ErrorBoundary>
    );
  },
  (before, after) => before.isComplete && after.isComplete && DRAWN_PROPS.every((name) => before[name] === after[name]),
);

function TurnParts(props: TurnCardProps) {
  const {
    activities,
    response,
    isComplete,
    isLastResponse = true,
    animateResponse,
    onPopOut,
    onOpenFile,
    onOpenUrl,
    compactMode,
    showsProgress = true,
  } = props;
  const { texts, isHeldBack, removeComments } = useShownTexts(props);
  const shown = texts.at(-1);
  if (hasNothingToShow(props)) return null;

  const rows = activities.filter(({ type }) => type !== 'plan');
  const plans = activities.filter(({ type }) => type === 'plan');
  const isThinking = showsProgress && !animateResponse && shouldShowThinkingIndicator(getTurnPhase(props), isHeldBack);
  const thinking = isThinking ? (isHeldBack ? 'Preparing response...' : 'Thinking...') : undefined;
  const cardOf = (text: string) => ({
    text,
    onOpenFile,
    onOpenUrl,
    compactMode,
    showsProgress,
    memory: props.memory,
    onPopOut: onPopOut && (() => onPopOut(text)),
    onAccept: props.onAcceptPlan,
    onAcceptWithCompact: props.onAcceptPlanWithCompact,
  });

  const planCards = plans.map((plan) => (
    <ResponseCard
      key={plan.id}
      {...cardOf(plan.content ?? '')}
      variant="plan"
      isLastResponse={isLastResponse && plan === plans.at(-1)}
    />
  ));
  // Old comments are removed while nobody can see them, so this needs no animation.
  const textCard = (shown || !isComplete) && (
    <Collapse key="texts" isOpen={shown !== undefined}>
      {shown && (
        // The padding makes room for the button on the card's edge and for its shadow, which would be cut off.
        <div className="-mt-3 -mb-1 pt-3 pb-1">
          <ResponseCard
            {...cardOf(shown.text)}
            texts={texts}
            isTurnComplete={isComplete}
            onCommentsUnseen={removeComments}
            className={cn(animateResponse && 'conversation-rise-in')}
            variant={shown.isPlan ? 'plan' : 'response'}
            isStreaming={shown.isStreaming}
            streamStartTime={shown.streamStartTime}
            isLastResponse={isLastResponse}
          />
        </div>
      )}
    </Collapse>
  );

  return (
    <div className="space-y-1.5">
      {/* Opens slowly, because a text may already stand below it. The padding keeps the focus ring visible. */}
      <Collapse isOpen={rows.length > 0}>
        <div className="-my-px py-px">
          <Steps turn={props} rows={rows} thinking={thinking} />
        </div>
      </Collapse>
      {rows.length === 0 && thinking && <ThinkingRow className="h-[32px] px-[9px]">{thinking}</ThinkingRow>}
      {/* Comments are above the plan that follows them. */}
      {response ? [planCards, textCard] : [textCard, planCards]}
    </div>
  );
}

/** The card's header line, and the list of activities that a click on the header opens. */
function Steps({ turn, rows, thinking }: { turn: TurnCardProps; rows: ActivityItem[]; thinking?: string }) {
  const [isOwnExpanded, setOwnExpanded] = useState(turn.defaultExpanded ?? false);
  const [ownGroups, setOwnGroups] = useState<ReadonlySet<string>>(() => new Set());
  const [wasToggled, setToggled] = useState(false);
  const {
    isExpanded = isOwnExpanded,
    onExpandedChange = setOwnExpanded,
    expandedActivityGroups = ownGroups,
    onExpandedActivityGroupsChange = setOwnGroups,
  } = turn;
  const onOpenDetails = useStableCallback(turn.onOpenActivityDetails);
  const list = useRef<HTMLDivElement>(null);
  const title = getTurnPreviewTitle(turn);

  useEffect(() => {
    if (!isExpanded || !wasToggled) return undefined;
    const timer = setTimeout(
      () => list.current?.scrollTo({ top: list.current.scrollHeight, behavior: 'smooth' }),
      SCROLL_DELAY_MS,
    );
    return () => clearTimeout(timer);
  }, [isExpanded, wasToggled]);

  const toggle = () => {
    setToggled(true);
    onExpandedChange(!isExpanded);
  };

  return (
    <div data-search-exclude="true" className="select-none">
      <div className="group/block flex items-center rounded-[8px] pr-0.5 transition-colors hover:bg-foreground/3">
        <button
          type="button"
          aria-expanded={isExpanded}
          onClick={toggle}
          className="focus-ring flex h-[32px] min-w-0 flex-1 items-center gap-2 rounded-[8px] px-[9px] text-[13px] text-muted-foreground"
        >
          <Chevron isOpen={isExpanded} />
          <RowChip className="font-medium tabular-nums">{turn.activities.length}</RowChip>
          {/* The title fades in only when its beginning changes, because streaming text keeps growing at the end. */}
          <span key={title.slice(0, 4)} className="conversation-fade-in truncate">
            {title}
          </span>
        </button>
        {turn.renderActionsMenu ? turn.renderActionsMenu() : <TurnCardActionsMenu {...turn} />}
      </div>
      <Collapse isOpen={isExpanded}>
        <div className="pt-0.5 pb-1.5">
          <ActivityList
            ref={list}
            activities={rows}
            thinking={thinking}
            isStaggered={wasToggled}
            expandedGroups={expandedActivityGroups}
            onToggleGroup={(id) => onExpandedActivityGroupsChange(toggled(expandedActivityGroups, id))}
            onOpenDetails={onOpenDetails}
            sessionFolderPath={turn.sessionFolderPath}
            displayMode={turn.displayMode}
          />
          {turn.todos && <TodoListView todos={turn.todos} />}
        </div>
      </Collapse>
    </div>
  );
}

function TurnCardActionsMenu({
  activities,
  onOpenDetails,
  onOpenMultiFileDiff,
  hasEditOrWriteActivities = activities.some(changesFiles),
}: TurnCardProps) {
  const showsChanges = onOpenMultiFileDiff && hasEditOrWriteActivities;
  if (!onOpenDetails && !showsChanges) return null;
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <IconButton title="ターンの操作" className={SHOWN_ON_HOVER}>
          <Ellipsis />
        </IconButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" className="z-floating-menu">
        {showsChanges && (
          <StyledDropdownMenuItem onSelect={() => onOpenMultiFileDiff()}>
            <FileDiff />
            View file changes
          </StyledDropdownMenuItem>
        )}
        {onOpenDetails && (
          <StyledDropdownMenuItem onSelect={() => onOpenDetails()}>
            <ListTree />
            View turn details
          </StyledDropdownMenuItem>
        )}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
