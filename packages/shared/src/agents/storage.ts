import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { AgentDefinition, AgentSummary, CreateAgentOptions, UpdateAgentOptions } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import { CONFIG_DIR } from '../directories/index.ts';
import { isReadableCron } from '../scheduler/index.ts';
import { createLogger, isEntryName, isFolder, mergeTexts, tryListFolders, writeJsonFileSync } from '../utils/index.ts';
import { toAgent } from './agent-file.ts';

const log = createLogger('agents');

/** Not in the workspace's folder: what runs by itself does not come along with a folder that somebody has shared. */
export function getAgentsDir(workspaceId: string): string {
  return join(CONFIG_DIR, 'workspaces', workspaceId, 'agents');
}

/** Null for a slug that would lead out of the agents' folder. */
export function getAgentFolder(workspaceId: string, slug: string): string | null {
  return isEntryName(slug) ? join(getAgentsDir(workspaceId), slug) : null;
}

export function getAgentPath(workspaceId: string, slug: string): string | null {
  const folder = getAgentFolder(workspaceId, slug);
  return folder && join(folder, 'agent.json');
}

/** For new agents. One whose folder was copied by hand goes by any name. */
export function isValidSlug(slug: string): boolean {
  return /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(slug);
}

export function invalidSlugError(slug: string): Error {
  return new Error(`Invalid agent slug: "${slug}". Use lowercase letters, numbers, and hyphens.`);
}

export function agentExists(workspaceId: string, slug: string): boolean {
  const file = getAgentPath(workspaceId, slug);
  return file !== null && existsSync(file);
}

/** Fails for a bad slug, and for one that is taken. */
export function createAgent(workspaceId: string, options: CreateAgentOptions): AgentDefinition {
  const { slug, name, icon, systemPrompt, model, llmConnection } = options;
  const file = isValidSlug(slug) && getAgentPath(workspaceId, slug);
  if (!file) throw invalidSlugError(slug);
  if (existsSync(file)) throw new Error(`Agent with slug "${slug}" already exists.`);
  const now = Date.now();
  const agent: AgentDefinition = {
    id: randomUUID(),
    slug,
    name,
    icon,
    systemPrompt,
    permissionMode: options.permissionMode ?? 'ask',
    model,
    llmConnection,
    skillSlugs: options.skillSlugs ?? [],
    enabledSourceSlugs: options.enabledSourceSlugs ?? [],
    schedules: [],
    isActive: true,
    createdAt: now,
    updatedAt: now,
  };
  writeAgentFile(file, agent);
  log.debug(`Created agent: ${name} (${slug})`);
  return agent;
}

/** Null when there is no such agent, or its file cannot be read. */
export function loadAgent(workspaceId: string, slug: string): AgentDefinition | null {
  const stored = readStored(workspaceId, slug);
  return stored && toAgent(stored.content, slug);
}

/** By name. */
export function loadAllAgents(workspaceId: string): AgentDefinition[] {
  return tryListFolders(getAgentsDir(workspaceId))
    .flatMap((slug) => loadAgent(workspaceId, slug) ?? [])
    .toSorted((a, b) => a.name.localeCompare(b.name));
}

export function loadAgentSummaries(workspaceId: string): AgentSummary[] {
  return loadAllAgents(workspaceId).map(({ id, slug, name, icon, isActive, schedules, heartbeat }) => ({
    id,
    slug,
    name,
    icon,
    isActive,
    scheduleCount: schedules.filter(({ enabled, cron, timezone }) => enabled && isReadableCron(cron, timezone)).length,
    heartbeatEnabled: heartbeat?.enabled ?? false,
  }));
}

/**
 * A field without a value is removed. Null, and nothing is written, when the agent cannot be read. `readPrompt` is the
 * system prompt that was edited: what others have written in it since then is kept.
 */
export function updateAgent(
  workspaceId: string,
  slug: string,
  updates: UpdateAgentOptions,
  readPrompt?: string,
): AgentDefinition | null {
  const stored = readStored(workspaceId, slug);
  if (!stored) return null;
  const { id, createdAt } = stored.content;
  const changes = { ...updates };
  if (changes.systemPrompt !== undefined && readPrompt !== undefined) {
    const { systemPrompt = '' } = toAgent(stored.content, slug);
    changes.systemPrompt = mergeTexts(readPrompt, changes.systemPrompt ?? '', systemPrompt) || null;
  }
  const fields = Object.entries({ ...stored.content, ...changes, id, slug, createdAt, updatedAt: Date.now() });
  const content = Object.fromEntries(fields.filter(([, value]) => value !== null));
  writeAgentFile(stored.file, content);
  const agent = toAgent(content, slug);
  log.debug(`Updated agent: ${agent.name} (${slug})`);
  return agent;
}

/** With its goals. Returns whether its folder was removed. */
export function deleteAgent(workspaceId: string, slug: string): boolean {
  const folder = getAgentFolder(workspaceId, slug);
  if (!folder || !isFolder(folder)) return false;
  try {
    rmSync(folder, { recursive: true });
    log.debug(`Deleted agent: ${slug}`);
    return true;
  } catch (error) {
    log.debug(`Failed to delete agent ${slug}:`, error);
    return false;
  }
}

/** A file of an agent's folder, which is made when it is missing. */
export function writeAgentFile(file: string, content: object): void {
  mkdirSync(dirname(file), { recursive: true });
  writeJsonFileSync(file, content);
}

function readStored(workspaceId: string, slug: string) {
  const file = getAgentPath(workspaceId, slug);
  if (!file || !existsSync(file)) return null;
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(content) ? { file, content } : null;
  } catch (error) {
    log.debug(`Failed to load agent ${slug}:`, error);
    return null;
  }
}
