import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DEFAULT_WORKSPACES_DIR, ensureInstanceDir } from '../directories/index.ts';
import { firstFreeName, toSlug, tryListFolders } from '../utils/index.ts';

// A workspace is a folder anywhere on the disk. These functions return the paths of its files, and the paths for new
// workspaces.

export function getWorkspaceConfigPath(rootPath: string): string {
  return join(rootPath, 'config.json');
}

export function getWorkspaceSourcesPath(rootPath: string): string {
  return join(rootPath, 'sources');
}

export function getWorkspaceSessionsPath(rootPath: string): string {
  return join(rootPath, 'sessions');
}

export function getWorkspaceSkillsPath(rootPath: string): string {
  return join(rootPath, 'skills');
}

/** Whether the folder has a configuration file. The content of the file is not checked. */
export function isValidWorkspace(rootPath: string): boolean {
  return existsSync(getWorkspaceConfigPath(rootPath));
}

export function generateSlug(name: string): string {
  return toSlug(name, 50) || 'workspace';
}

/** Returns a free path for a new workspace. */
export function generateUniqueWorkspacePath(name: string, parentFolder: string): string {
  const isTaken = (candidate: string) => existsSync(join(parentFolder, candidate));
  return join(parentFolder, firstFreeName(generateSlug(name), isTaken));
}

export function getDefaultWorkspacesDir(): string {
  return DEFAULT_WORKSPACES_DIR;
}

export function ensureDefaultWorkspacesDir(): void {
  ensureInstanceDir();
  mkdirSync(DEFAULT_WORKSPACES_DIR, { recursive: true });
}

/** Returns the path of a workspace in the default location. */
export function getWorkspacePath(folderName: string): string {
  return join(DEFAULT_WORKSPACES_DIR, folderName);
}

export function discoverWorkspacesInDefaultLocation(): string[] {
  return tryListFolders(DEFAULT_WORKSPACES_DIR).map(getWorkspacePath).filter(isValidWorkspace);
}
