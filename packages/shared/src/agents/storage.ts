import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type {
  AgentDefinition,
  AgentSchedule,
  AgentSummary,
  CreateAgentOptions,
  UpdateAgentOptions,
} from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import { CONFIG_DIR } from '../directories/index.ts';
import { isReadableCron } from '../scheduler/index.ts';
import { createLogger, isEntryName, isFolder, mergeTexts, tryListFolders, writeJsonFileSync } from '../utils/index.ts';
import { toAgent } from './agent-file.ts';

const log = createLogger('agents');

/**
 * The agents are stored outside the workspace's folder. Otherwise a workspace from somebody else could contain agents
 * that start by themselves.
 */
export function getAgentsDir(workspaceId: string): string {
  return join(CONFIG_DIR, 'workspaces', workspaceId, 'agents');
}

/** Returns null if the slug would lead out of the agents' folder. */
export function getAgentFolder(workspaceId: string, slug: string): string | null {
  return isEntryName(slug) ? join(getAgentsDir(workspaceId), slug) : null;
}

export function getAgentPath(workspaceId: string, slug: string): string | null {
  const folder = getAgentFolder(workspaceId, slug);
  return folder && join(folder, 'agent.json');
}

/**
 * Whether a new agent may have this slug. Existing agents may have any slug, because people can copy an agent's folder
 * and choose its name.
 */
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

/** Throws if the slug is invalid or already used. */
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

/** Returns null if the agent does not exist, or if its file cannot be read. */
export function loadAgent(workspaceId: string, slug: string): AgentDefinition | null {
  const stored = readStored(workspaceId, slug);
  return stored && toAgent(stored.content, slug);
}

/** Returns all agents, sorted by name. */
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
 * Changes the given fields; null removes a field. Returns null, without writing, if the agent cannot be read.
 * `read` contains the system prompt and the schedules as they were before the user's edit. They are used to merge the
 * edit with changes that others have made since.
 */
export function updateAgent(
  workspaceId: string,
  slug: string,
  updates: UpdateAgentOptions,
  read: Pick<UpdateAgentOptions, 'systemPrompt' | 'schedules'> = {},
): AgentDefinition | null {
  const stored = readStored(workspaceId, slug);
  if (!stored) return null;
  const { id, createdAt } = stored.content;
  const changes = { ...updates };
  const { systemPrompt = '', schedules } = toAgent(stored.content, slug);
  if (changes.systemPrompt !== undefined && read.systemPrompt !== undefined) {
    changes.systemPrompt = mergeTexts(read.systemPrompt ?? '', changes.systemPrompt ?? '', systemPrompt) || null;
  }
  if (changes.schedules && read.schedules) {
    changes.schedules = mergeSchedules(read.schedules, changes.schedules, schedules);
  }
  const fields = Object.entries({ ...stored.content, ...changes, id, slug, createdAt, updatedAt: Date.now() });
  const content = Object.fromEntries(fields.filter(([, value]) => value !== null));
  writeAgentFile(stored.file, content);
  const agent = toAgent(content, slug);
  log.debug(`Updated agent: ${agent.name} (${slug})`);
  return agent;
}

/**
 * Applies the user's changes to the stored schedules. If others have changed the same field of a schedule, the user's
 * value is used.
 */
function mergeSchedules(read: AgentSchedule[], typed: AgentSchedule[], stored: AgentSchedule[]): AgentSchedule[] {
  const hasCopies = (list: AgentSchedule[]) => new Set(list.map(({ id }) => id)).size < list.length;
  // Schedules that were copied by hand have the same id, so it is unknown which of them the user has changed.
  if ([read, typed, stored].some(hasCopies)) return typed;
  const find = (list: AgentSchedule[], { id }: AgentSchedule) => list.find((schedule) => schedule.id === id);
  const kept = stored.filter((schedule) => find(typed, schedule) || !find(read, schedule));
  const merged = kept.map((schedule) => {
    const before = new Map(Object.entries(find(read, schedule) ?? {}));
    const fields = Object.entries(find(typed, schedule) ?? {});
    const changed = fields.filter(([key, value]) => !isDeepStrictEqual(value, before.get(key)));
    return { ...schedule, ...Object.fromEntries(changed) };
  });
  const isChanged = (schedule: AgentSchedule) => !isDeepStrictEqual(schedule, find(read, schedule));
  return [...merged, ...typed.filter((schedule) => !find(stored, schedule) && isChanged(schedule))];
}

/** Deletes the agent and its goals. Returns whether its folder was removed. */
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

/** Writes a file in an agent's folder. Creates the folder if necessary. */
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
