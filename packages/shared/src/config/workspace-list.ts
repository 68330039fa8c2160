import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { StoredConfig, Workspace } from '@zorva-agent/core';
import { normalizePathForComparison } from '@zorva-agent/core/utils';
import { credentialScopeOf, getCredentialManager } from '../credentials/index.ts';
import { findIconFile, isIconUrl } from '../icons/index.ts';
import { expandPath, isEntryName } from '../utils/index.ts';
import {
  createWorkspaceAtPath,
  discoverWorkspacesInDefaultLocation,
  isValidWorkspace,
  loadWorkspaceConfig,
} from '../workspaces/index.ts';
import { loadStoredConfig, loadUndamagedConfig, saveConfig } from './stored-config.ts';
import { deleteWorkspaceData } from './workspace-data.ts';

/** Returns the workspaces with the current name and icon of their folders. */
export function getWorkspaces(): Workspace[] {
  return (loadUndamagedConfig()?.workspaces ?? []).map((entry) => ({
    ...entry,
    name: loadWorkspaceConfig(entry.rootPath)?.name || basename(entry.rootPath) || 'Untitled',
    iconUrl: getIconUrl(entry),
    isMissing: !isValidWorkspace(entry.rootPath) || undefined,
  }));
}

export function getActiveWorkspace(): Workspace | null {
  const config = loadUndamagedConfig();
  return config ? findWorkspace(config, config.activeWorkspaceId) : null;
}

export function getWorkspaceByNameOrId(nameOrId: string): Workspace | null {
  const name = nameOrId.toLowerCase();
  return getWorkspaces().find((entry) => entry.id === nameOrId || entry.name.toLowerCase() === name) ?? null;
}

/**
 * Whether the workspace exists. Returns false if the configuration cannot be read, so that a damaged file does not
 * prevent the application from opening its windows.
 */
export function hasWorkspace(id: string): boolean {
  return loadStoredConfig()?.workspaces.some((entry) => entry.id === id) ?? false;
}

export function setActiveWorkspace(id: string): void {
  const config = loadUndamagedConfig();
  if (config && findWorkspace(config, id)) saveConfig({ ...config, activeWorkspaceId: id });
}

/**
 * Adds a folder to the list of workspaces, and makes it a workspace if it is not one yet. A folder that is already in
 * the list keeps its id.
 */
export function addWorkspace(workspace: Partial<Workspace> & Pick<Workspace, 'name' | 'rootPath'>): Workspace {
  const config = loadUndamagedConfig();
  if (!config) throw new Error('No config found');
  const given = { ...workspace, rootPath: expandPath(workspace.rootPath) };
  // Refuses the root of a drive. It has no folder name, and a workspace takes its name from its folder.
  if (!basename(given.rootPath)) {
    throw new Error('ドライブ全体はワークスペースにできません。その中のフォルダを選んでください。');
  }
  if (!isValidWorkspace(given.rootPath)) createWorkspaceAtPath(given.rootPath, given.name);
  const old = config.workspaces.find(hasRootPath(given.rootPath));
  const { id, createdAt } = old ?? { id: generateWorkspaceId(), createdAt: Date.now() };
  const added = { ...old, ...given, id, createdAt };
  const workspaces = old
    ? config.workspaces.map((entry) => (entry === old ? added : entry))
    : [...config.workspaces, added];
  saveConfig({ ...config, workspaces });
  return added;
}

/** Adds the workspaces in the default location that are not in the list yet. */
export function syncWorkspaces(): void {
  const config = loadUndamagedConfig();
  if (!config) return;
  const workspaces = [...config.workspaces];
  for (const rootPath of discoverWorkspacesInDefaultLocation()) {
    const found = loadWorkspaceConfig(rootPath);
    if (!found || workspaces.some(hasRootPath(rootPath))) continue;
    // A copied folder contains the id of the original, so it needs a new one.
    const isFree = isEntryName(found.id) && !workspaces.some(({ id }) => id === found.id);
    workspaces.push({
      id: isFree ? found.id : generateWorkspaceId(),
      name: found.name,
      rootPath,
      createdAt: found.createdAt || Date.now(),
    });
  }
  if (workspaces.length > config.workspaces.length) saveConfig({ ...config, workspaces });
}

/** Removes a workspace from the list, with its credentials and agents. Keeps the folder. */
export async function removeWorkspace(id: string): Promise<boolean> {
  const config = loadUndamagedConfig();
  const removed = config && findWorkspace(config, id);
  if (!removed) return false;
  const workspaces = config.workspaces.filter((entry) => entry !== removed);
  saveConfig({ ...config, workspaces });
  deleteWorkspaceData(id);

  await getCredentialManager().deleteWorkspaceCredentials(credentialScopeOf(removed.rootPath));
  // Earlier versions stored credentials under the folder's name. Keeps these if another workspace has the same folder
  // name, because they may belong to that workspace.
  const folderName = basename(removed.rootPath);
  if (!workspaces.some(({ rootPath }) => basename(rootPath) === folderName)) {
    await getCredentialManager().deleteWorkspaceCredentials(folderName);
  }
  return true;
}

export function generateWorkspaceId(): string {
  return randomUUID();
}

export function findWorkspaceIcon(rootPath: string): string | null {
  return findIconFile(rootPath) ?? null;
}

function findWorkspace(config: StoredConfig, id: string | null): Workspace | null {
  return config.workspaces.find((entry) => entry.id === id) ?? null;
}

function hasRootPath(rootPath: string): (entry: Workspace) => boolean {
  const path = normalizePathForComparison(rootPath);
  return (entry) => normalizePathForComparison(entry.rootPath) === path;
}

/**
 * Returns the address of the workspace's icon: the stored web address, or else the icon file in the folder. A file's
 * address includes the time of its last change, so that a page loads a changed image.
 */
function getIconUrl({ rootPath, iconUrl }: Workspace): string | undefined {
  if (iconUrl && isIconUrl(iconUrl)) return iconUrl;
  const icon = findWorkspaceIcon(rootPath);
  if (!icon) return iconUrl;
  const time = statSync(icon, { throwIfNoEntry: false })?.mtime.getTime();
  return pathToFileURL(icon).href + (time === undefined ? '' : `?t=${time}`);
}
