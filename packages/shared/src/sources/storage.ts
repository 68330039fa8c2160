import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { FolderSourceConfig, LoadedSource } from '@zorva-agent/core';
import {
  createLogger,
  expandPath,
  findToolSource,
  isEntryName,
  readJsonFileSync,
  toPortablePath,
  tryListFolders,
  writeJsonFileSync,
} from '../utils/index.ts';
import { getWorkspaceSourcesPath } from '../workspaces/index.ts';
import { loadSourceGuide } from './guide.ts';
import { findSourceIcon } from './icon.ts';
import { ensureSourcesDir, getSourcePath } from './layout.ts';
import { toSourceConfig, type UnusableSource } from './loaded-config.ts';
import { LoadedSourceConfigSchema } from './schema.ts';
import { signInOf } from './sign-in.ts';
import { validateSourceConfig } from './validators.ts';

const log = createLogger('sources');

// A source is a folder with a configuration file. Every function reads the file again, because people and agents edit
// it.

const configFile = (workspaceRoot: string, slug: string) => join(getSourcePath(workspaceRoot, slug), 'config.json');

/**
 * Returns all sources of the workspace with a valid configuration, including disabled ones and those that need a
 * sign-in.
 */
export function loadWorkspaceSources(workspaceRoot: string): LoadedSource[] {
  return getSourcesBySlugs(workspaceRoot, tryListFolders(getWorkspaceSourcesPath(workspaceRoot)));
}

export function getEnabledSources(workspaceRoot: string): LoadedSource[] {
  return loadWorkspaceSources(workspaceRoot).filter(({ config }) => config.enabled);
}

/** Returns the same as `loadWorkspaceSources`, because there are no built-in sources. */
export const loadAllSources = loadWorkspaceSources;

/** Returns the sources in the order of the slugs. Skips slugs that match no source. */
export function getSourcesBySlugs(workspaceRoot: string, slugs: string[]): LoadedSource[] {
  return slugs.flatMap((slug) => loadSource(workspaceRoot, slug) ?? []);
}

export function loadSource(workspaceRoot: string, slug: string): LoadedSource | null {
  const config = loadSourceConfig(workspaceRoot, slug);
  return (
    config && {
      config,
      guide: loadSourceGuide(workspaceRoot, slug),
      folderPath: getSourcePath(workspaceRoot, slug),
      workspaceRootPath: workspaceRoot,
      iconPath: findSourceIcon(workspaceRoot, slug),
    }
  );
}

/** Whether the source is enabled and, if it needs a sign-in, signed in. */
export function isSourceUsable({ config }: LoadedSource): boolean {
  return config.enabled && (signInOf(config).kind === 'none' || config.isAuthenticated === true);
}

export function sourceExists(workspaceRoot: string, slug: string): boolean {
  return isEntryName(slug) && existsSync(configFile(workspaceRoot, slug));
}

/** Returns null if there is no file, or if the source is unusable. */
export function loadSourceConfig(workspaceRoot: string, slug: string): FolderSourceConfig | null {
  const source = readSource(workspaceRoot, slug);
  return source && isUsable(source) ? withLocalPath(source, expandPath) : null;
}

/** Returns null if the source is usable, or if there is none. */
export function findUnusableSource(workspaceRoot: string, slug: string): UnusableSource | null {
  const source = readSource(workspaceRoot, slug);
  return source && !isUsable(source) ? source : null;
}

/** Looks for the slug, because every usable source has one. Any other field can also be the user's own. */
function isUsable(source: FolderSourceConfig | UnusableSource): source is FolderSourceConfig {
  return 'slug' in source;
}

function readSource(workspaceRoot: string, slug: string): FolderSourceConfig | UnusableSource | null {
  if (!sourceExists(workspaceRoot, slug)) return null;
  let content: unknown;
  try {
    content = readJsonFileSync(configFile(workspaceRoot, slug));
  } catch {
    // Does not show the error, because a parser's message quotes the file, which may contain keys.
    return { name: slug, type: 'mcp', reason: 'ファイルを読み取れません。JSONの書き方を確認してください。' };
  }
  return toSourceConfig(content, slug);
}

/** Returns the source that a tool belongs to. `toolName` is the full name, such as `mcp__github__search`. */
export function loadConfigByTool(workspaceRoot: string, toolName: string): FolderSourceConfig | null {
  const slug = findToolSource(toolName, tryListFolders(getWorkspaceSourcesPath(workspaceRoot)));
  return slug === undefined ? null : loadSourceConfig(workspaceRoot, slug);
}

/**
 * Writes the configuration into the folder with the name `config.slug`. Throws without writing if the configuration is
 * invalid. The slug of a new source must be valid, while an existing folder may have any name.
 */
export function saveSourceConfig(workspaceRoot: string, config: FolderSourceConfig): void {
  assertSourceConfig(config, sourceExists(workspaceRoot, config.slug) ? config.slug : undefined);
  const file = configFile(workspaceRoot, config.slug);
  ensureSourcesDir(workspaceRoot);
  const stored = { ...withLocalPath(config, toPortablePath), updatedAt: Date.now() };
  writeJsonFileSync(file, stored, {
    // Only the owner may read the file, because the environment of an MCP server and the settings of an OAuth client
    // may contain secrets.
    mode: 0o600,
    // Fails if the old file has invalid fields. The new file would lose them, because they were left out when the file
    // was loaded. After such a failure, a copy of the old file is kept.
    readOld: (path) => LoadedSourceConfigSchema.parse(readJsonFileSync(path)),
  });
}

/** Returns whether the source exists. */
export function markSourceAuthenticated(workspaceRoot: string, slug: string): boolean {
  const config = loadSourceConfig(workspaceRoot, slug);
  if (!config) {
    log.debug(`Source ${slug} not found`);
    return false;
  }
  saveSourceConfig(workspaceRoot, {
    ...config,
    isAuthenticated: true,
    connectionStatus: 'connected',
    connectionError: undefined,
  });
  return true;
}

/** Deletes the folder and everything in it. The credential stays in the credential store. */
export function deleteSource(workspaceRoot: string, slug: string): void {
  if (isEntryName(slug)) rmSync(getSourcePath(workspaceRoot, slug), { recursive: true, force: true });
}

export function assertSourceConfig(config: unknown, folderName?: string): asserts config is FolderSourceConfig {
  const { valid, errors } = validateSourceConfig(config, folderName);
  if (valid) return;
  log.debug('Not saved, for it is not valid:', errors);
  throw new Error(`Invalid source config: ${errors.map(({ path, message }) => `${path}: ${message}`).join(', ')}`);
}

/**
 * Converts the folder path of a local source. In memory the path is absolute, such as "/home/ann/notes". In the file it
 * is "~/notes", so that it stays valid if the home folder moves.
 */
function withLocalPath(config: FolderSourceConfig, convert: (path: string) => string): FolderSourceConfig {
  return config.type === 'local' ? { ...config, local: { ...config.local, path: convert(config.local.path) } } : config;
}
