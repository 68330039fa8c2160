/*
 * Turns stored agents into prompts that carry the agent's settings. Schedules are matched against
 * one minute, with the agents loaded afresh on each call. The heartbeats build their prompts
 * through the same helper, so both triggers yield the same fields, except that schedules add their
 * labels.
 */
import type { AgentDefinition, PendingPrompt } from '@zorva-agent/core';
import { matchesCron } from '../scheduler/index.ts';
import { loadAllAgents } from './storage.ts';

/** Returns the prompts that the schedules of active agents start in this minute. */
export function evaluateAgentSchedules(workspaceId: string, minute = Date.now()): PendingPrompt[] {
  // A schedule without an id is named by its position, counted from 1, so the second becomes
  // "schedule 2".
  return loadAllAgents(workspaceId)
    .filter(({ isActive }) => isActive)
    .flatMap((agent) =>
      agent.schedules.flatMap(({ id, enabled, cron, timezone, prompt, labels }, at) =>
        enabled && cron && prompt.trim() && matchesCron(cron, timezone, minute)
          ? [{ ...toAgentPrompt(agent, `schedule ${id || at + 1}`, prompt), labels }]
          : [],
      ),
    );
}

export function toAgentPrompt(agent: AgentDefinition, trigger: string, prompt: string): PendingPrompt {
  return {
    origin: `${trigger} of agent ${agent.slug}`,
    waitsFor: 'permission',
    prompt,
    mentions: [],
    permissionMode: agent.permissionMode,
    agentSlug: agent.slug,
    agentPermissionMode: agent.permissionMode,
    agentModel: agent.model,
    agentLlmConnection: agent.llmConnection,
    agentSourceSlugs: agent.enabledSourceSlugs,
    agentSkillSlugs: agent.skillSlugs,
  };
}
