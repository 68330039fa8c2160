import type { ContentBadge } from '@zorva-agent/core';

const PLAN_APPROVAL = 'Plan approved, please execute.';
const OPENING = 'Read the plan at ';
const END = ' and execute it';

/**
 * Returns the message that tells the agent to carry out a plan. The message names the plan's file, because compacting
 * the conversation has removed the plan from the agent's context.
 */
export function planExecutionMessage(planPath: string): { text: string; badges?: ContentBadge[] } {
  if (!planPath) return { text: PLAN_APPROVAL };
  const label = planPath.split(/[/\\]/).at(-1) || 'plan.md';
  const start = OPENING.length;
  return {
    text: `${OPENING}${planPath}${END}.`,
    badges: [{ type: 'file', label, rawText: planPath, filePath: planPath, start, end: start + planPath.length }],
  };
}

/** The path of the plan when the text is such a message, as a user may type it too. */
export function findPlanPath(text: string): string | undefined {
  return new RegExp(`^${OPENING}(.+)${END}\\.?$`, 'i').exec(text)?.[1];
}
