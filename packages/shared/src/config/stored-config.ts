import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type LlmConnection, SETTINGS, type Settings, type StoredConfig, type Workspace } from '@zorva-agent/core';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import {
  createLogger,
  expandPath,
  isFolder,
  readJsonFileSync,
  toPortablePath,
  writeJsonFileSync,
} from '../utils/index.ts';
import { listOf, optional } from '../validation/index.ts';
import { createWorkspaceAtPath, getWorkspaceSessionsPath, isValidWorkspace } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';

const log = createLogger('config');

// Every operation reads the file, changes it and writes it whole, without waiting in between: so no change gets lost.
// An operation that has to wait for something reads the file again afterwards.

const workspaceSchema: z.ZodType<Workspace> = z.looseObject({
  id: z.string().min(1),
  name: z.string().catch(''),
  slug: optional(z.string()),
  rootPath: z.string().min(1),
  createdAt: z.number().catch(() => Date.now()),
  lastAccessedAt: optional(z.number()),
  iconUrl: optional(z.string()),
  sessionId: optional(z.string()),
});

/** Older versions wrote fewer fields; a migration fills them in. */
const connectionSchema = z.custom<LlmConnection>(
  (value) => z.looseObject({ slug: z.string() }).safeParse(value).success,
);

type SettingSchemas<Absent = never> = { [Key in keyof Settings]: z.ZodType<Settings[Key] | Absent> };
const schemas = Object.entries(SETTINGS).map(([key, values]) => {
  const schema = typeof values === 'string' ? z.string() : z.literal(values);
  return { given: [key, schema], stored: [key, optional<unknown>(schema)] };
});
/** What each of the simple settings may be. */
export const settingSchemas: SettingSchemas = Object.fromEntries(schemas.map(({ given }) => given));
const storedSettings: SettingSchemas<undefined> = Object.fromEntries(schemas.map(({ stored }) => stored));

/** People edit the file: an invalid value counts as absent, and fields of other versions stay. */
const configSchema = z.looseObject({
  workspaces: listOf(workspaceSchema),
  activeWorkspaceId: z.string().nullable().catch(null),
  activeSessionId: z.string().nullable().catch(null),
  llmConnections: optional(listOf(connectionSchema)),
  defaultLlmConnection: optional(z.string()),
  ...storedSettings,
  gitBashPath: optional(z.string()),
  dismissedUpdateVersion: optional(z.string()),
});

/** A file from which loading leaves out no entry. */
const wholeConfigSchema = z.looseObject({
  workspaces: z.array(workspaceSchema),
  llmConnections: z.array(connectionSchema).optional(),
});

export function getConfigPath(): string {
  return join(CONFIG_DIR, 'config.json');
}

/**
 * The global configuration; null when none can be read. Use it only where the work can go on without a configuration,
 * and `loadUndamagedConfig` everywhere else. A workspace that has lost its configuration file gets a new one.
 */
export function loadStoredConfig(): StoredConfig | null {
  let config: StoredConfig;
  try {
    config = parseConfig(readJsonFileSync(getConfigPath()));
  } catch {
    return null;
  }
  config.workspaces.forEach(restoreWorkspaceConfig);
  return config;
}

/** Null only when there is no file. Fails when the file cannot be read, so that nobody takes it for an empty one. */
export function loadUndamagedConfig(): StoredConfig | null {
  const config = loadStoredConfig();
  if (!config && existsSync(getConfigPath())) throw new Error(`設定ファイル ${getConfigPath()} を読み取れません。`);
  return config;
}

/** When the old file held something that could not be read, it is kept: returns where. */
export function saveConfig(config: StoredConfig): string | null {
  ensureConfigDir();
  const workspaces = config.workspaces.map((entry) => ({ ...entry, rootPath: toPortablePath(entry.rootPath) }));
  return writeJsonFileSync(getConfigPath(), withActiveWorkspace({ ...config, workspaces }), {
    // Loading has left out mistyped entries, so the new content would lose them.
    readOld: (file) => wholeConfigSchema.parse(readJsonFileSync(file)),
  });
}

/** Fails when the value is not a configuration. */
export function parseConfig(value: unknown): StoredConfig {
  const config = configSchema.parse(value);
  const workspaces = config.workspaces.map((entry) => ({
    ...entry,
    name: entry.name || basename(entry.rootPath),
    rootPath: expandPath(entry.rootPath),
  }));
  return withActiveWorkspace({ ...config, workspaces });
}

/** One of the workspaces is the active one, as long as there are any. */
function withActiveWorkspace(config: StoredConfig): StoredConfig {
  const active = config.workspaces.find(({ id }) => id === config.activeWorkspaceId) ?? config.workspaces[0];
  return { ...config, activeWorkspaceId: active?.id ?? null };
}

function restoreWorkspaceConfig({ rootPath, name }: Workspace): void {
  // Without sessions, this may be where its drive is connected later: do not put an empty workspace in its place.
  if (isValidWorkspace(rootPath) || !isFolder(getWorkspaceSessionsPath(rootPath))) return;
  try {
    createWorkspaceAtPath(rootPath, name);
  } catch (error) {
    log.debug(`Failed to restore the configuration of the workspace ${rootPath}`, error);
  }
}
