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

// Every operation reads the file, changes it and writes all of it, without an `await` in between, so that no change
// gets lost. After an `await`, read the file again.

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

/** Requires only the slug, because older versions wrote fewer fields. A migration adds the missing ones. */
const connectionSchema = z.custom<LlmConnection>(
  (value) => z.looseObject({ slug: z.string() }).safeParse(value).success,
);

type SettingSchemas<Absent = never> = { [Key in keyof Settings]: z.ZodType<Settings[Key] | Absent> };
const schemas = Object.entries(SETTINGS).map(([key, values]) => {
  const schema = typeof values === 'string' ? z.string() : z.literal(values);
  return { given: [key, schema], stored: [key, optional<unknown>(schema)] };
});
/** The allowed values of each simple setting. */
export const settingSchemas: SettingSchemas = Object.fromEntries(schemas.map(({ given }) => given));
const storedSettings: SettingSchemas<undefined> = Object.fromEntries(schemas.map(({ stored }) => stored));

/**
 * An invalid value counts as missing, because people edit the file by hand. Unknown fields are kept for other versions.
 */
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

/** Refuses a file with invalid entries, while `configSchema` accepts the file and leaves these entries out. */
const wholeConfigSchema = z.looseObject({
  workspaces: z.array(workspaceSchema),
  llmConnections: z.array(connectionSchema).optional(),
});

export function getConfigPath(): string {
  return join(CONFIG_DIR, 'config.json');
}

/**
 * Returns the global configuration, or null if it is missing or unreadable. Use this only if the caller can work
 * without a configuration; otherwise use `loadUndamagedConfig`. Also restores missing configuration files of
 * workspaces.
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

/**
 * Returns null only if the file does not exist. Throws if the file cannot be read, so that no caller takes it for an
 * empty configuration.
 */
export function loadUndamagedConfig(): StoredConfig | null {
  const config = loadStoredConfig();
  if (!config && existsSync(getConfigPath())) throw new Error(`設定ファイル ${getConfigPath()} を読み取れません。`);
  return config;
}

/**
 * Saves the configuration. If the old file had invalid parts, keeps a copy of that file and returns the copy's path.
 */
export function saveConfig(config: StoredConfig): string | null {
  ensureConfigDir();
  const workspaces = config.workspaces.map((entry) => ({ ...entry, rootPath: toPortablePath(entry.rootPath) }));
  return writeJsonFileSync(getConfigPath(), withActiveWorkspace({ ...config, workspaces }), {
    // The new file lacks the invalid entries of the old file, because loading has left them out. So this function
    // throws if there are such entries, and a copy of the old file is kept.
    readOld: (file) => wholeConfigSchema.parse(readJsonFileSync(file)),
  });
}

/** Throws if the value is not a configuration. */
export function parseConfig(value: unknown): StoredConfig {
  const config = configSchema.parse(value);
  const workspaces = config.workspaces.map((entry) => ({
    ...entry,
    name: entry.name || basename(entry.rootPath),
    rootPath: expandPath(entry.rootPath),
  }));
  return withActiveWorkspace({ ...config, workspaces });
}

/** Makes the first workspace active if no workspace is active. */
function withActiveWorkspace(config: StoredConfig): StoredConfig {
  const active = config.workspaces.find(({ id }) => id === config.activeWorkspaceId) ?? config.workspaces[0];
  return { ...config, activeWorkspaceId: active?.id ?? null };
}

function restoreWorkspaceConfig({ rootPath, name }: Workspace): void {
  // Restores only a folder that contains sessions. An empty folder may be the mount point of a drive that is not
  // connected, and a new workspace there would hide the real one.
  if (isValidWorkspace(rootPath) || !isFolder(getWorkspaceSessionsPath(rootPath))) return;
  try {
    createWorkspaceAtPath(rootPath, name);
  } catch (error) {
    log.debug(`Failed to restore the configuration of the workspace ${rootPath}`, error);
  }
}
