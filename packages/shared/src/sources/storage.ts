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
import { toSourceConfig } from './loaded-config.ts';
import { LoadedSourceConfigSchema } from './schema.ts';
import { signInOf } from './sign-in.ts';
import { validateSourceConfig } from './validators.ts';

const log = createLogger('sources');

// A source is a folder with a configuration file. People and agents edit it: each call reads it again.

const configFile = (workspaceRoot: string, slug: string) => join(getSourcePath(workspaceRoot, slug), 'config.json');

/** Every source of the workspace that can be used once it is enabled and signed in. */
export function loadWorkspaceSources(workspaceRoot: string): LoadedSource[] {
  return getSourcesBySlugs(workspaceRoot, tryListFolders(getWorkspaceSourcesPath(workspaceRoot)));
}

export function getEnabledSources(workspaceRoot: string): LoadedSource[] {
  return loadWorkspaceSources(workspaceRoot).filter(({ config }) => config.enabled);
}

/** With the built-in sources, of which there are none. */
export const loadAllSources = loadWorkspaceSources;

/** In the order of the slugs. Those that name no source are skipped. */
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

/** Enabled, and signed in where that is needed. */
export function isSourceUsable({ config }: LoadedSource): boolean {
  return config.enabled && (signInOf(config).kind === 'none' || config.isAuthenticated === true);
}

export function sourceExists(workspaceRoot: string, slug: string): boolean {
  return isEntryName(slug) && existsSync(configFile(workspaceRoot, slug));
}

/** Null when there is no file that says what to connect to. */
export function loadSourceConfig(workspaceRoot: string, slug: string): FolderSourceConfig | null {
  if (!sourceExists(workspaceRoot, slug)) return null;
  try {
    const config = toSourceConfig(readJsonFileSync(configFile(workspaceRoot, slug)), slug);
    if (!config) log.debug(`The configuration of ${slug} does not say what to connect to`);
    return config && withLocalPath(config, expandPath);
  } catch {
    // Without the parser's message: it quotes the text, which may hold keys.
    log.debug(`Cannot read the configuration of ${slug}`);
    return null;
  }
}

/** The source that a tool belongs to, by the tool's full name. */
export function loadConfigByTool(workspaceRoot: string, toolName: string): FolderSourceConfig | null {
  const slug = findToolSource(toolName, tryListFolders(getWorkspaceSourcesPath(workspaceRoot)));
  return slug === undefined ? null : loadSourceConfig(workspaceRoot, slug);
}

/**
 * Writes into the folder that the slug names. Fails, and writes nothing, when the configuration is not valid. A person may
 * have given the folder any name; only a new one has to keep the rule.
 */
export function saveSourceConfig(workspaceRoot: string, config: FolderSourceConfig): void {
  assertSourceConfig(config, sourceExists(workspaceRoot, config.slug) ? config.slug : undefined);
  const file = configFile(workspaceRoot, config.slug);
  ensureSourcesDir(workspaceRoot);
  const stored = { ...withLocalPath(config, toPortablePath), updatedAt: Date.now() };
  writeJsonFileSync(file, stored, {
    // An MCP server's environment and an OAuth client hold secrets.
    mode: 0o600,
    // Loading has left out the faulty parts of the file, so the new content would lose them.
    readOld: (path) => LoadedSourceConfigSchema.parse(readJsonFileSync(path)),
  });
}

/** Returns whether there is such a source. */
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

/** Removes the folder with everything in it. The credential stays in the credential store. */
export function deleteSource(workspaceRoot: string, slug: string): void {
  if (isEntryName(slug)) rmSync(getSourcePath(workspaceRoot, slug), { recursive: true, force: true });
}

export function assertSourceConfig(config: unknown, folderName?: string): asserts config is FolderSourceConfig {
  const { valid, errors } = validateSourceConfig(config, folderName);
  if (valid) return;
  log.debug('Not saved, for it is not valid:', errors);
  throw new Error(`Invalid source config: ${errors.map(({ path, message }) => `${path}: ${message}`).join(', ')}`);
}

/** In memory, a local source's path is absolute; its file has the portable form. */
function withLocalPath(config: FolderSourceConfig, convert: (path: string) => string): FolderSourceConfig {
  return config.type === 'local' ? { ...config, local: { ...config.local, path: convert(config.local.path) } } : config;
}
