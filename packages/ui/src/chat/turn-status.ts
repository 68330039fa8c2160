import { countOf } from '../lib/format.ts';
import { cutToLine } from '../lib/strip-markdown.ts';
import { getToolDisplayName } from '../tools/labels.ts';
import { readToolCall } from '../tools/tool-call.ts';
import type { ActivityItem, AssistantTurn } from './turn-utils.ts';

export type TurnPhase = 'complete' | 'streaming' | 'tool_active' | 'awaiting' | 'pending';

type TurnState = Pick<AssistantTurn, 'activities' | 'response' | 'intent' | 'isStreaming' | 'isComplete'>;

export function getTurnPhase({ isComplete, response, activities }: TurnState): TurnPhase {
  if (isComplete) return 'complete';
  if (response?.isStreaming) return 'streaming';
  if (activities.some(({ type, status }) => type === 'tool' && status === 'running')) return 'tool_active';
  return activities.length > 0 ? 'awaiting' : 'pending';
}

export function shouldShowThinkingIndicator(phase: TurnPhase, isHeldBack: boolean): boolean {
  return phase === 'pending' || phase === 'awaiting' || (phase === 'streaming' && isHeldBack);
}

/** A tool call always leaves a trace, also one that failed or was stopped. */
export function hasNothingToShow({ activities, response, isComplete }: TurnState): boolean {
  if (response) return false;
  if (activities.length === 0) return isComplete;
  return activities.every(
    ({ type, content = '' }) => type === 'status' || (type === 'intermediate' && !/\S/.test(content)),
  );
}

/** The one line that says what a turn is doing, or did. */
export function getTurnPreviewTitle(turn: TurnState): string {
  return cutToLine(
    turn.intent || turn.activities.find(({ intent }) => intent)?.intent || currentWork(turn) || outcome(turn),
  );
}

function currentWork({ activities, response, isStreaming, isComplete }: TurnState): string | undefined {
  if (isStreaming && response) return 'Responding...';
  const running = activities.filter(({ status }) => status === 'running');
  const task = running.map(taskDescription).find(Boolean);
  if (task) return task;
  const commentary = activities.findLast(({ type, content }) => type === 'intermediate' && content);
  if (isStreaming && !isComplete && commentary) return commentary.content;
  const tools = running.flatMap(({ toolName }) => (toolName ? [getToolDisplayName(toolName)] : []));
  return tools.length > 0 ? `${tools.slice(0, 3).join(', ')}...` : undefined;
}

function outcome({ activities, isStreaming, isComplete }: TurnState): string {
  const failures = activities.filter(({ status }) => status === 'error').length;
  const suffix = failures > 0 ? ` · ${countOf(failures, 'error')}` : '';
  const task = activities.find(({ toolName }) => toolName === 'Task');
  const description = task && taskDescription(task);
  if (description) return description + suffix;
  return isComplete || (!isStreaming && activities.length > 0) ? `Steps Completed${suffix}` : 'Starting...';
}

function taskDescription(activity: ActivityItem): string | undefined {
  const call = readToolCall(activity);
  return call.kind === 'sub-agent' ? call.description : undefined;
}
