import type { AgentDefinition } from '@zorva-agent/core';
import * as z from 'zod';
import { listOf, optional, permissionMode } from '../validation/index.ts';

// Reads agent.json, which people edit by hand. Invalid values fall back to settings that start nothing and allow
// nothing.

const text = z.string().catch('');
const isOn = z.boolean().catch(false);

const schedule = z.looseObject({
  id: text,
  label: text,
  cron: text,
  timezone: optional(z.string()),
  prompt: text,
  labels: optional(z.array(z.string())),
  enabled: isOn,
});

const heartbeat = z.object({
  enabled: isOn,
  intervalMinutes: z.number(),
  prompt: text,
  activeHours: z.object({ start: z.number(), end: z.number() }).optional(),
});

const agent = z.object({
  id: optional(z.string()),
  name: optional(z.string()),
  icon: optional(z.string()),
  systemPrompt: optional(z.string()),
  permissionMode: permissionMode.catch('safe'),
  model: optional(z.string()),
  llmConnection: optional(z.string()),
  skillSlugs: listOf(z.string()).catch([]),
  enabledSourceSlugs: listOf(z.string()).catch([]),
  schedules: listOf(schedule).catch([]),
  heartbeat: optional(heartbeat),
  isActive: isOn,
  createdAt: z.number().catch(0),
  updatedAt: z.number().catch(0),
});

/**
 * Returns the agent with the folder's name as its slug. Ignores the slug in the file, because the folder may be a copy
 * of another agent's folder.
 */
export function toAgent(content: Record<string, unknown>, slug: string): AgentDefinition {
  const { id = slug, name = slug, ...fields } = agent.parse(content);
  return { id, slug, name, ...fields };
}
