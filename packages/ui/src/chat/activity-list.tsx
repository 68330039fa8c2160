/*
 * Lists an agent's activities as rows and folds those of each sub-agent under the call that
 * started it. `groupActivitiesByTask` turns the flat activities into rows at each render; each row
 * then becomes a plain `ActivityRow` or an `ActivityGroupRow`. Which groups are open is up to the
 * caller, who gets the group's id through `onToggleGroup` and passes back the set. The remaining
 * settings go unchanged to the rows at both levels.
 */
import { ArrowUpRight } from 'lucide-react';
import { type ReactNode, type Ref, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { formatDuration, formatTokenCount } from '../lib/format.ts';
import { type ActivityItem, isFinished } from '../tools/activity.ts';
import { readToolCall } from '../tools/tool-call.ts';
import { IconButton } from '../ui/buttons.tsx';
import { Chevron, Collapse } from '../ui/collapse.tsx';
import { type ActivityGroup, groupActivitiesByTask, type TaskOutputData } from './activity-groups.ts';
import { ActivityRow, type ActivityRowProps, ActivityStatusIcon, ROW, RowChip, ThinkingRow } from './activity-row.tsx';

type RowSettings = Omit<ActivityRowProps, 'activity'>;

interface Props extends RowSettings {
  activities: ActivityItem[];
  /** If set, the list ends with a row that contains this text, to show that the agent is busy. */
  thinking?: string;
  /**
   * Holds ids as `groupId` returns them, which are not always the ids of the activities.
   */
  expandedGroups: ReadonlySet<string>;
  onToggleGroup: (id: string) => void;
  /** True when the user has just opened the list, so that its rows appear one after the other. */
  isStaggered: boolean;
  ref?: Ref<HTMLDivElement>;
}

/**
 * Compared with the number of activities, not of rows, so the activities inside closed groups
 * count too. A list with 16 activities gets the height limit even if it shows a single group.
 */
const MAX_VISIBLE_ROWS = 15;
const STAGGERED_ROWS = 10;
const STAGGER_MS = 30;

export function ActivityList({
  activities,
  thinking,
  expandedGroups,
  onToggleGroup,
  isStaggered,
  ref,
  ...settings
}: Props) {
  const rows = groupActivitiesByTask(activities);
  // The number of rows at the first render. State keeps this value, so that rows added later can
  // be told apart from those that were there from the start.
  const [firstCount] = useState(rows.length);
  // Suppose the user opens a list of 12 rows. Row 3 starts after 90 ms, and rows 10 and 11 both
  // after 300 ms, because the delay stops growing there. A row that arrives later, at index 12,
  // slides in without delay. If the list is not staggered, the first 12 rows get undefined and are
  // not animated.
  const delayOf = (index: number) => {
    if (index >= firstCount) return 0;
    return isStaggered ? Math.min(index, STAGGERED_ROWS) * STAGGER_MS : undefined;
  };

  return (
    <div
      ref={ref}
      className={cn(
        'ml-[15px] border-l pl-3',
        activities.length > MAX_VISIBLE_ROWS && 'max-h-[360px] overflow-x-hidden overflow-y-auto',
      )}
    >
      {rows.map((row, index) =>
        row.type === 'group' ? (
          <Entrance key={row.parent.id} delay={delayOf(index)}>
            <ActivityGroupRow
              group={row}
              isOpen={expandedGroups.has(groupId(row))}
              onToggle={onToggleGroup}
              {...settings}
            />
          </Entrance>
        ) : (
          <Entrance key={row.id} delay={delayOf(index)}>
            <ActivityRow activity={row} {...settings} />
          </Entrance>
        ),
      )}
      {thinking && <ThinkingRow className="conversation-fade-in">{thinking}</ThinkingRow>}
    </div>
  );
}

/** Slides the row in after the delay. Without a delay, the row appears at once. */
function Entrance({ delay, children }: { delay?: number; children: ReactNode }) {
  // Tests for undefined, because a delay of 0 still has to animate the row.
  return (
    <div className={cn(delay !== undefined && 'conversation-slide-in')} style={{ animationDelay: `${delay ?? 0}ms` }}>
      {children}
    </div>
  );
}

/**
 * Draws the children as one flat list. A sub-agent started by this sub-agent is a plain row among
 * them, not a group of its own.
 */
function ActivityGroupRow({
  group,
  isOpen,
  onToggle,
  ...settings
}: RowSettings & { group: ActivityGroup; isOpen: boolean; onToggle: (id: string) => void }) {
  const { parent, children, taskOutputData } = group;
  const call = readToolCall(parent);
  // If the call cannot be read as a sub-agent call, both values are undefined and the row says
  // "Task" instead.
  const { agentType, description } = call.kind === 'sub-agent' ? call : {};
  const { onOpenDetails } = settings;

  // The toggle and the details button are siblings, because HTML does not allow a button inside a
  // button. The details button and the statistics wait until the call has finished.
  return (
    <div role="group" aria-label={description || 'Task'}>
      <div className={ROW}>
        <button
          type="button"
          aria-expanded={isOpen}
          className="focus-ring flex h-full min-w-0 flex-1 cursor-pointer items-center gap-2 rounded-[4px]"
          onClick={() => onToggle(groupId(group))}
        >
          <Chevron isOpen={isOpen} />
          <ActivityStatusIcon status={parent.status} />
          <RowChip>{agentType || 'Task'}</RowChip>
          <span className={cn('truncate', parent.status === 'error' ? 'text-destructive' : 'text-foreground/85')}>
            {description || 'Task'}
          </span>
          {taskOutputData && isFinished(parent) && (
            <span className="tabular-nums">{formatTaskOutput(taskOutputData)}</span>
          )}
        </button>
        {onOpenDetails && isFinished(parent) && (
          <IconButton
            title="詳細を表示"
            className="size-[24px] opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 [&_svg]:size-[12px]"
            onClick={() => onOpenDetails(parent)}
          >
            <ArrowUpRight />
          </IconButton>
        )}
      </div>
      <Collapse isOpen={isOpen && children.length > 0}>
        <div className="ml-[5.5px] border-l">
          {children.map((child) => (
            <ActivityRow key={child.id} activity={child} {...settings} />
          ))}
        </div>
      </Collapse>
    </div>
  );
}

/**
 * Returns the id of the call that started the sub-agent, because this id stays the same after a reload. The id of the
 * message may be a temporary one that the page created.
 */
function groupId({ parent }: ActivityGroup): string {
  // Toggling and the lookup in `expandedGroups` both have to use this id, or a group would not
  // open.
  return parent.toolUseId ?? parent.id;
}

/**
 * Leaves out what is unknown, and returns an empty string if nothing is known. A duration of 0 is
 * known and is shown.
 */
function formatTaskOutput({ durationMs, inputTokens, outputTokens }: TaskOutputData): string {
  const duration = durationMs !== undefined && formatDuration(durationMs);
  // One known count is enough. With 1200 input tokens and no output count, the missing one counts
  // as 0 and the total is 1200.
  const tokens =
    (inputTokens ?? outputTokens) !== undefined &&
    `${formatTokenCount((inputTokens ?? 0) + (outputTokens ?? 0))} tokens`;
  return [duration, tokens].filter(Boolean).join(' · ');
}
