import { stripMarkdown } from '@zorva-agent/core/utils';
import { ArrowUpRight, Circle, CircleCheck, CircleX, FilePlus2, MessageCircleMore, Pencil } from 'lucide-react';
import { type ComponentProps, memo, type ReactNode } from 'react';
import { cn } from '../lib/cn.ts';
import { fileName } from '../lib/file-kinds.ts';
import { countOf, formatDuration } from '../lib/format.ts';
import { hasSameFields } from '../lib/has-same-fields.ts';
import { type ActivityItem, type ActivityStatus, isFinished } from '../tools/activity.ts';
import { computeDiffStats } from '../tools/file-changes.ts';
import { formatToolInputSummary, getToolDisplayLabel, getToolIntent } from '../tools/labels.ts';
import { readToolCall } from '../tools/tool-call.ts';
import { DataIcon } from '../ui/icons.tsx';
import { MarkedText } from '../ui/marked-text.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { Hint } from '../ui/tooltip.tsx';

/** "detailed" rows also show the name of a source's tool and the input of the call. "informative" rows do not. */
export type DisplayMode = 'detailed' | 'informative';

export interface ActivityRowProps {
  activity: ActivityItem;
  onOpenDetails?: (activity: ActivityItem) => void;
  sessionFolderPath?: string;
  displayMode?: DisplayMode;
}

export const ROW =
  'group/row flex h-[24px] min-w-0 items-center gap-2 text-[13px] whitespace-nowrap text-muted-foreground';
export const ROW_ICON = 'size-[12px] shrink-0';

const INDENT_PX = 16;
const HINT_LENGTH = 1000;

export const ActivityRow = memo(function ActivityRow(props: ActivityRowProps) {
  const { activity, onOpenDetails } = props;
  const { type, status, content = '', depth } = activity;
  const style = { paddingLeft: depth * INDENT_PX };

  if (type === 'status') {
    return (
      <div className={ROW} style={style}>
        <ActivityStatusIcon status={status} />
        <span className="truncate">{content}</span>
      </div>
    );
  }
  if (type === 'intermediate' && status === 'running') return <ThinkingRow style={style}>Thinking...</ThinkingRow>;

  const parts =
    type === 'intermediate' ? (
      <>
        <MessageCircleMore className={ROW_ICON} />
        <span className="truncate text-foreground/75 group-enabled/row:group-hover/row:underline">
          {stripMarkdown(content)}
        </span>
      </>
    ) : (
      <ToolRowParts {...props} />
    );
  if (!onOpenDetails || !isFinished(activity))
    return (
      <div className={ROW} style={style}>
        {parts}
      </div>
    );
  return (
    <button
      type="button"
      className={cn(ROW, 'focus-ring w-full cursor-pointer rounded-[4px] text-left')}
      style={style}
      onClick={() => onOpenDetails(activity)}
    >
      {parts}
      <ArrowUpRight
        className={cn(
          ROW_ICON,
          'mr-1.5 ml-auto opacity-0 transition-opacity group-hover/row:opacity-100 group-focus-visible/row:opacity-100',
        )}
      />
    </button>
  );
}, isSameRow);

export function ThinkingRow({ children, className, ...props }: ComponentProps<'div'>) {
  return (
    <div className={cn(ROW, className)} {...props}>
      <ActivityStatusIcon status="running" />
      {children}
    </div>
  );
}

export function ActivityStatusIcon({
  status,
  toolName,
  customIcon,
}: {
  status: ActivityStatus;
  toolName?: string;
  customIcon?: string;
}) {
  const mark = statusMark(status, toolName);
  return (
    <span
      key={status}
      role="img"
      aria-label={status}
      className={cn(ROW_ICON, 'conversation-fade-in flex items-center justify-center text-[10px] [&>svg]:size-full')}
    >
      {status === 'completed' && customIcon ? <DataIcon icon={customIcon} fallback={mark} /> : mark}
    </span>
  );
}

export function RowChip({ className, ...props }: ComponentProps<'span'>) {
  return (
    <span
      className={cn(
        'max-w-[240px] shrink-0 truncate rounded-[4px] bg-foreground/5 px-1.5 text-[11px] leading-[18px] text-foreground/75',
        className,
      )}
      {...props}
    />
  );
}

function statusMark(status: ActivityStatus, toolName?: string): ReactNode {
  if (status === 'pending') return <Circle className="text-foreground/30" />;
  if (status === 'running') return <Spinner />;
  if (status === 'backgrounded') return <Spinner className="text-accent" />;
  if (status === 'error') return <CircleX className="text-destructive" />;
  if (toolName === 'Edit') return <Pencil className="text-accent" />;
  return toolName === 'Write' ? <FilePlus2 className="text-accent" /> : <CircleCheck className="text-success" />;
}

function ToolRowParts({ activity, sessionFolderPath, displayMode = 'detailed' }: ActivityRowProps) {
  const { toolName, toolInput, status, error } = activity;
  const { name, icon } = getToolDisplayLabel(activity);
  const isBackgrounded = status === 'backgrounded';
  const colon = toolName?.startsWith('mcp__') && !isBackgrounded ? name.indexOf(':') : -1;
  const [label, tool] = colon > 0 ? [name.slice(0, colon).trim(), name.slice(colon + 1).trim()] : [name, ''];
  const technical =
    displayMode === 'detailed' ? [tool, formatToolInputSummary(toolInput, toolName, sessionFolderPath)] : [];
  const detail = (isBackgrounded ? [backgroundNote(activity)] : [getToolIntent(activity), ...technical])
    .filter(Boolean)
    .map((part) => `· ${part}`)
    .join(' ');

  return (
    <>
      <ActivityStatusIcon status={status} toolName={toolName} customIcon={icon} />
      <span className="max-w-[60%] shrink-0 truncate text-foreground/85 group-enabled/row:group-hover/row:underline">
        {label || 'Processing'}
      </span>
      {!isBackgrounded && <CallChips activity={activity} />}
      {status === 'error' && error && (
        <Hint label={error.slice(0, HINT_LENGTH)} className="max-w-[400px] whitespace-pre-wrap">
          <RowChip className="bg-destructive/10 font-medium text-destructive-text">Error</RowChip>
        </Hint>
      )}
      {detail && (
        <span className="min-w-[96px] flex-1 truncate">
          <MarkedText text={detail} />
        </span>
      )}
    </>
  );
}

function CallChips({ activity }: { activity: ActivityItem }) {
  const call = readToolCall(activity);
  if (call.kind === 'llm') return call.model && <RowChip>{call.model}</RowChip>;
  const stats = computeDiffStats(activity);
  const path = 'path' in call && (stats || call.kind === 'read') ? call.path : undefined;
  const hasManyFiles = call.kind === 'patch' && call.files.length > 1;
  return (
    <>
      {stats && stats.deletions > 0 && (
        <RowChip className="bg-destructive/10 text-destructive-text tabular-nums before:content-['−']">
          {stats.deletions}
        </RowChip>
      )}
      {stats && stats.additions > 0 && (
        <RowChip className="bg-success/10 text-success-text tabular-nums before:content-['+']">
          {stats.additions}
        </RowChip>
      )}
      {path && (
        <RowChip className="shrink">
          <MarkedText text={hasManyFiles ? countOf(call.files.length, 'file') : fileName(path)} />
        </RowChip>
      )}
    </>
  );
}

function backgroundNote({ taskId, shellId, elapsedSeconds }: ActivityItem): string {
  const id = taskId ? `Task ID: ${taskId}` : shellId && `Shell ID: ${shellId}`;
  if (!id) return '';
  return elapsedSeconds ? `${id}, ${formatDuration(elapsedSeconds * 1000)} elapsed` : id;
}

/**
 * Compares the fields and not the objects, because each event of a running turn creates new activity objects, mostly
 * with the same fields as before.
 */
function isSameRow(
  { activity: before, ...given }: ActivityRowProps,
  { activity: after, ...next }: ActivityRowProps,
): boolean {
  return hasSameFields(before, after) && hasSameFields(given, next);
}
