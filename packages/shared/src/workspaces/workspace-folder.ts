import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceConfig, WorkspaceDefaults } from '@zorva-agent/core';
import { loadConfigDefaults } from '../defaults/index.ts';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE } from '../labels/index.ts';
import { saveLabelConfig } from '../labels/storage.ts';
import {
  ensureDefaultIconFiles,
  getDefaultStatusConfig,
  saveStatusConfig,
  STATUS_CONFIG_FILE,
} from '../statuses/index.ts';
import { createLogger, ensureFolder, ensureFolders, tryListFolders } from '../utils/index.ts';
import { generateSlug, getWorkspaceSessionsPath, getWorkspaceSkillsPath, getWorkspaceSourcesPath } from './layout.ts';
import { ensurePluginManifest } from './plugin-manifest.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from './workspace-config.ts';

const log = createLogger('workspaces');

interface LoadedWorkspace {
  config: WorkspaceConfig;
  sourceSlugs: string[];
  sessionCount: number;
}

interface WorkspaceSummary extends Pick<WorkspaceConfig, 'slug' | 'name' | 'createdAt' | 'updatedAt'> {
  sourceCount: number;
  sessionCount: number;
}

/** Makes a folder a workspace. Keeps the sessions, sources, skills, statuses and labels that it already contains. */
export function createWorkspaceAtPath(rootPath: string, name: string, defaults?: WorkspaceDefaults): WorkspaceConfig {
  const { permissionMode, cyclablePermissionModes, localMcpServers } = loadConfigDefaults().workspaceDefaults;
  const now = Date.now();
  const config: WorkspaceConfig = {
    id: `ws_${randomUUID().slice(0, 8)}`,
    name,
    slug: generateSlug(name),
    defaults: { permissionMode, cyclablePermissionModes, enabledSourceSlugs: [], ...defaults },
    localMcpServers,
    createdAt: now,
    updatedAt: now,
  };
  ensureFolders(rootPath);
  for (const folder of [getWorkspaceSourcesPath, getWorkspaceSessionsPath, getWorkspaceSkillsPath]) {
    ensureFolder(folder(rootPath));
  }
  saveWorkspaceConfig(rootPath, config);
  if (!existsSync(join(rootPath, STATUS_CONFIG_FILE))) saveStatusConfig(rootPath, getDefaultStatusConfig());
  ensureDefaultIconFiles(rootPath);
  if (!existsSync(join(rootPath, LABEL_CONFIG_FILE))) saveLabelConfig(rootPath, getDefaultLabelConfig());
  ensurePluginManifest(rootPath, name);
  return config;
}

/** Loads a workspace. Also adds files and folders that older versions did not create. */
export function loadWorkspace(rootPath: string): LoadedWorkspace | null {
  const config = loadWorkspaceConfig(rootPath);
  if (!config) return null;
  ensurePluginManifest(rootPath, config.name);
  ensureFolder(getWorkspaceSkillsPath(rootPath));
  return {
    config,
    sourceSlugs: tryListFolders(getWorkspaceSourcesPath(rootPath)),
    sessionCount: tryListFolders(getWorkspaceSessionsPath(rootPath)).length,
  };
}

export function getWorkspaceSummary(rootPath: string): WorkspaceSummary | null {
  const config = loadWorkspaceConfig(rootPath);
  if (!config) return null;
  const { slug, name, createdAt, updatedAt } = config;
  return {
    slug,
    name,
    sourceCount: tryListFolders(getWorkspaceSourcesPath(rootPath)).length,
    sessionCount: tryListFolders(getWorkspaceSessionsPath(rootPath)).length,
    createdAt,
    updatedAt,
  };
}

export function deleteWorkspaceFolder(rootPath: string): boolean {
  if (!existsSync(rootPath)) return false;
  try {
    rmSync(rootPath, { recursive: true });
    return true;
  } catch (error) {
    log.error(`Failed to delete workspace folder: ${rootPath}`, error);
    return false;
  }
}
