import { cutToLine, stripMarkdown } from '@zorva-agent/core/utils';
import { countOf } from '../lib/format.ts';
import { getToolDisplayLabel } from '../tools/labels.ts';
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

/** Whether the turn needs no card. A tool call always needs one, even if it failed or was stopped. */
export function hasNothingToShow({ activities, response, isComplete }: TurnState): boolean {
  if (response) return false;
  if (activities.length === 0) return isComplete;
  return activities.every(
    ({ type, content = '' }) => type === 'status' || (type === 'intermediate' && !/\S/.test(content)),
  );
}

/** The one line that says what a turn is doing, or did. */
export function getTurnPreviewTitle(turn: TurnState): string {
  return cutToLine((!turn.isComplete && currentWork(turn)) || outcome(turn));
}

function currentWork({ activities, response, isStreaming }: TurnState): string | undefined {
  if (isStreaming && response) return 'Responding...';
  const running = activities.filter(({ status }) => status === 'running');
  const task = running.map(taskDescription).find(Boolean);
  if (task) return task;
  const words = ownSteps(activities).map((step) => {
    const done = taskDescription(step);
    return done
      ? withErrors(done, activities)
      : step.type === 'intermediate'
        ? stripMarkdown(step.content ?? '')
        : step.intent;
  });
  const latest = words.findLast(Boolean);
  if (latest) return latest;
  const tools = running.filter(({ toolName }) => toolName).map((tool) => getToolDisplayLabel(tool).name);
  return tools.length > 0 ? `${tools.slice(0, 3).join(', ')}...` : undefined;
}

function outcome({ activities, intent, isStreaming, isComplete }: TurnState): string {
  const firstIntent = intent || ownSteps(activities).find((step) => step.intent)?.intent;
  if (firstIntent) return firstIntent;
  const task = activities.find(({ toolName }) => toolName === 'Task');
  const description = task && taskDescription(task);
  if (description) return withErrors(description, activities);
  return isComplete || (!isStreaming && activities.length > 0)
    ? withErrors('Steps Completed', activities)
    : 'Starting...';
}

function withErrors(title: string, activities: ActivityItem[]): string {
  const failures = activities.filter(({ status }) => status === 'error').length;
  return failures > 0 ? `${title} · ${countOf(failures, 'error')}` : title;
}

/** Leaves out the steps of sub-agents, because the description of a sub-agent's task says more. */
function ownSteps(activities: ActivityItem[]): ActivityItem[] {
  return activities.filter(({ parentId }) => !parentId);
}

function taskDescription(activity: ActivityItem): string | undefined {
  const call = readToolCall(activity);
  return call.kind === 'sub-agent' ? call.description : undefined;
}
