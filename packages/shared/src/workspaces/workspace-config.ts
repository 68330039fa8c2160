import type { WorkspaceConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { createLogger, expandPath, readJsonFileSync, toPortablePath, writeJsonFileSync } from '../utils/index.ts';
import { listOf, optional, permissionMode, thinkingLevel } from '../validation/index.ts';
import { getWorkspaceConfigPath } from './layout.ts';

const log = createLogger('workspaces');

/**
 * An invalid value counts as missing, because people edit the file by hand. Unknown fields are kept for other versions.
 */
const schema = z.looseObject({
  id: z.string().catch(''),
  name: z.string().catch(''),
  slug: z.string().catch(''),
  defaults: z
    .looseObject({
      model: optional(z.string()),
      thinkingLevel: optional(thinkingLevel),
      defaultLlmConnection: optional(z.string()),
      permissionMode: optional(permissionMode),
      cyclablePermissionModes: optional(listOf(permissionMode)),
      enabledSourceSlugs: optional(listOf(z.string())),
      workingDirectory: optional(z.string()),
      colorTheme: optional(z.string()),
    })
    .catch({}),
  localMcpServers: optional(z.looseObject({ enabled: z.boolean() })),
  createdAt: z.number().catch(0),
  updatedAt: z.number().catch(0),
});

/** Returns the configuration in a workspace's folder, or null if it is missing or damaged. */
export function loadWorkspaceConfig(rootPath: string): WorkspaceConfig | null {
  try {
    const config = schema.parse(readJsonFileSync(getWorkspaceConfigPath(rootPath)));
    return withWorkingDirectory(config, expandPath);
  } catch {
    return null;
  }
}

export function saveWorkspaceConfig(rootPath: string, config: WorkspaceConfig): void {
  const saved = { ...withWorkingDirectory(config, toPortablePath), updatedAt: Date.now() };
  writeJsonFileSync(getWorkspaceConfigPath(rootPath), saved);
}

/** Changes the displayed name. The folder keeps its name. */
export function renameWorkspaceFolder(rootPath: string, newName: string): boolean {
  const config = loadWorkspaceConfig(rootPath);
  if (!config) return false;
  saveWorkspaceConfig(rootPath, { ...config, name: newName.trim() });
  return true;
}

export function getWorkspaceColorTheme(rootPath: string): string | undefined {
  return loadWorkspaceConfig(rootPath)?.defaults.colorTheme;
}

/** If `themeId` is missing, the workspace uses the theme of the application. */
export function setWorkspaceColorTheme(rootPath: string, themeId?: string): void {
  const config = loadWorkspaceConfig(rootPath);
  if (!config) return;
  if (themeId && !/^[\w-]{1,64}$/.test(themeId)) {
    log.warn(`Invalid theme ID rejected: ${themeId}`);
    return;
  }
  saveWorkspaceConfig(rootPath, { ...config, defaults: { ...config.defaults, colorTheme: themeId || undefined } });
}

/** Whether the workspace's sources may start MCP servers on this machine. */
export function isLocalMcpEnabled(rootPath: string): boolean {
  const override = process.env.ZORVA_LOCAL_MCP_ENABLED;
  if (override !== undefined) return override.toLowerCase() === 'true';
  return loadWorkspaceConfig(rootPath)?.localMcpServers?.enabled ?? true;
}

function withWorkingDirectory(config: WorkspaceConfig, convert: (path?: string) => string | undefined) {
  const { defaults } = config;
  return { ...config, defaults: { ...defaults, workingDirectory: convert(defaults.workingDirectory) } };
}
