import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DEFAULT_WORKSPACES_DIR, ensureInstanceDir } from '../directories/index.ts';
import { firstFreeName, toSlug, tryListFolders } from '../utils/index.ts';

// A workspace is a folder anywhere on the disk. This says what lies where in it, and where new ones are made.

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

/** Whether the folder has a configuration file. What the file holds does not matter. */
export function isValidWorkspace(rootPath: string): boolean {
  return existsSync(getWorkspaceConfigPath(rootPath));
}

export function generateSlug(name: string): string {
  return toSlug(name, 50) || 'workspace';
}

/** A path for a new workspace, at which there is nothing yet. */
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

/** The workspace of that folder name in the default location. */
export function getWorkspacePath(folderName: string): string {
  return join(DEFAULT_WORKSPACES_DIR, folderName);
}

export function discoverWorkspacesInDefaultLocation(): string[] {
  return tryListFolders(DEFAULT_WORKSPACES_DIR).map(getWorkspacePath).filter(isValidWorkspace);
}
