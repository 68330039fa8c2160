import type { ContentBadge } from '@zorva-agent/core';

export const PLAN_APPROVAL = 'Plan approved, please execute.';
const OPENING = 'Read the plan at ';

/**
 * Returns the message that tells the agent to carry out a plan. The message names the plan's file, because compacting
 * the conversation has removed the plan from the agent's context.
 */
export function planExecutionMessage(planPath: string): { text: string; badges?: ContentBadge[] } {
  if (!planPath) return { text: PLAN_APPROVAL };
  const label = planPath.split(/[/\\]/).at(-1) || 'plan.md';
  const start = OPENING.length;
  return {
    text: `${OPENING}${planPath} and execute it.`,
    badges: [{ type: 'file', label, rawText: planPath, filePath: planPath, start, end: start + planPath.length }],
  };
}
