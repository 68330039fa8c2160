import { fieldsIn, numberIn, parseJson } from '../lib/json.ts';
import type { ActivityItem } from '../tools/activity.ts';
import { readToolCall } from '../tools/tool-call.ts';

/** The call that started a sub-agent, and all activities of this sub-agent and of the sub-agents that it started. */
export interface ActivityGroup {
  type: 'group';
  parent: ActivityItem;
  children: ActivityItem[];
  taskOutputData?: TaskOutputData;
}

export interface TaskOutputData {
  durationMs?: number;
  inputTokens?: number;
  outputTokens?: number;
}

/**
 * Groups the activities of each sub-agent under the call that started it. The activities must be in chronological
 * order. A call that only fetched a sub-agent's output gets no row of its own, because the sub-agent's row shows the
 * duration and the tokens from that output.
 */
export function groupActivitiesByTask(activities: ActivityItem[]): (ActivityItem | ActivityGroup)[] {
  if (!activities.some(isTask)) return activities;
  const outputs = outputsByAgent(activities);
  const groups = new Map<string | undefined, ActivityGroup>();
  const rows: (ActivityItem | ActivityGroup)[] = [];

  for (const activity of activities) {
    let group = activity.parentId ? groups.get(activity.parentId) : undefined;
    if (group) group.children.push(activity);
    else if (isTask(activity)) {
      group = { type: 'group', parent: activity, children: [], taskOutputData: outputs.get(agentIdOf(activity)) };
      rows.push(group);
    } else if (activity.toolName !== 'TaskOutput') rows.push(activity);
    if (group && isTask(activity)) groups.set(activity.toolUseId, group);
  }
  return rows;
}

export function parseTaskOutputStats({ content = '' }: ActivityItem): TaskOutputData | undefined {
  const output = fieldsIn(parseJson(content));
  const usage = fieldsIn(output.usage);
  const stats = {
    durationMs: numberIn(output.duration_ms),
    inputTokens: numberIn(usage.input_tokens),
    outputTokens: numberIn(usage.output_tokens),
  };
  return Object.values(stats).some((value) => value !== undefined) ? stats : undefined;
}

function isTask({ toolName }: ActivityItem): boolean {
  return toolName === 'Task';
}

function agentIdOf({ status, content = '' }: ActivityItem): string {
  return (status === 'completed' && /agentId:\s*([\w-]+)/.exec(content)?.[1]) || '';
}

function outputsByAgent(activities: ActivityItem[]): Map<string, TaskOutputData> {
  const outputs = new Map<string, TaskOutputData>();
  for (const activity of activities) {
    const call = readToolCall(activity);
    if (call.kind !== 'sub-agent-output' || !call.taskId || activity.status !== 'completed') continue;
    const stats = parseTaskOutputStats(activity);
    if (stats) outputs.set(call.taskId, stats);
  }
  return outputs;
}
