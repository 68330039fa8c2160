import { existsSync } from 'node:fs';
import { basename, dirname, isAbsolute } from 'node:path';
import type { CredentialId, FolderSourceConfig, StoredCredential } from '@zorva-agent/core';
import { loadUndamagedConfig } from '../config/index.ts';
import { credentialScopeOf, getCredentialManager } from '../credentials/index.ts';
import { getServerUrl, loadSourceConfig, sourceExists } from '../sources/index.ts';
import { createLogger } from '../utils/index.ts';
import { isValidWorkspace, loadWorkspaceConfig } from '../workspaces/index.ts';

const log = createLogger('auth');

// Credentials of sources are stored under the path of the workspace's folder. Earlier versions stored them under the
// folder's name, which several workspaces may share.

export interface SourceCredential extends StoredCredential {
  /** The id in the workspace's own file. It stays the same when the folder is moved or copied. */
  folderId?: string;
  /** The secret that an earlier version had stored when this credential was saved. It is older than this one. */
  formerValue?: string;
}

/**
 * Moves the credentials that earlier versions stored to their current place. If an earlier version was used again
 * meanwhile, its credential is the newer one, and replaces the current one. A credential stays unmoved and unused if it
 * could belong to several workspaces, or if the workspace's folder cannot be reached.
 */
export async function migrateSourceCredentials(): Promise<void> {
  try {
    for (const id of await getCredentialManager().list()) {
      if (!id.workspaceId || !id.sourceId || isAbsolute(id.workspaceId)) continue;
      const [owner, ...others] = findFormerOwners(id.workspaceId, id.sourceId);
      if (owner && others.length === 0) await moveTo(owner, id, (current, { value }) => value !== current.formerValue);
    }
  } catch (error) {
    // The application works without these credentials, and the next start tries again.
    log.error('Cannot move the stored credentials of sources:', error);
  }
}

/**
 * Moves the sign-ins of a moved workspace to its new place. Call this only when a workspace has just been added: at any
 * other time, a copy could take over the sign-ins of a deleted workspace.
 */
export async function followMovedWorkspace(root: string): Promise<void> {
  const credentials = getCredentialManager();
  const folderId = loadWorkspaceConfig(root)?.id;
  if (!folderId) return;
  for (const id of await credentials.list()) {
    if (!id.workspaceId || !id.sourceId || !isAbsolute(id.workspaceId)) continue;
    const credential: SourceCredential | null = await credentials.get(id);
    if (credential?.folderId === folderId && hasLeft(id.workspaceId, folderId)) await moveTo(root, id);
  }
}

/** Deletes all credentials of a source, whatever their type. */
export async function deleteSourceCredentials(root: string, slug: string): Promise<void> {
  const credentials = getCredentialManager();
  await credentials.deleteSourceCredentials(credentialScopeOf(root), slug);
  // Earlier versions stored credentials under the folder's name. Such a credential is kept if it can only belong to
  // another workspace with the same folder name.
  const owners = findFormerOwners(basename(root), slug);
  if (owners.length === 0 || owners.includes(root)) await credentials.deleteSourceCredentials(basename(root), slug);
}

/**
 * Returns the workspaces that may have stored a credential under this folder name. Includes workspaces that cannot be
 * reached, because they may have a source with this slug.
 */
function findFormerOwners(folderName: string, slug: string): string[] {
  const roots = (loadUndamagedConfig()?.workspaces ?? []).map(({ rootPath }) => rootPath);
  return roots.filter((root) => basename(root) === folderName && (!isValidWorkspace(root) || sourceExists(root, slug)));
}

/**
 * Whether the workspace is no longer in this folder. If the parent folder is missing too, the drive is probably not
 * connected, so the workspace counts as still there.
 */
function hasLeft(root: string, folderId: string): boolean {
  if (!isValidWorkspace(root)) return existsSync(dirname(root));
  const config = loadWorkspaceConfig(root);
  return config !== null && config.id !== folderId;
}

/** Returns the server and the workspace that a credential is bound to. */
export function bindingOf(root: string, config: FolderSourceConfig): Pick<SourceCredential, 'origin' | 'folderId'> {
  return { origin: getServerUrl(config)?.origin, folderId: loadWorkspaceConfig(root)?.id };
}

/** Returns the secret that an earlier version has stored for this source, and that may belong to another workspace. */
export async function findFormerValue(root: string, id: CredentialId): Promise<string | undefined> {
  return (await getCredentialManager().get({ ...id, workspaceId: basename(root) }))?.value;
}

/** Keeps a credential that is already in the new place, unless `replaces` says that an earlier version wrote later. */
async function moveTo(
  root: string,
  id: CredentialId,
  replaces: (current: SourceCredential, moved: SourceCredential) => boolean = () => false,
): Promise<void> {
  const credentials = getCredentialManager();
  const credential: SourceCredential | null = await credentials.get(id);
  const config = loadSourceConfig(root, id.sourceId ?? '');
  const newId = { ...id, workspaceId: credentialScopeOf(root) };
  const current: SourceCredential | null = await credentials.get(newId);
  if (!credential || !config || (current && !replaces(current, credential))) return;
  const moved: SourceCredential = { ...bindingOf(root, config), ...credential };
  await credentials.set(newId, moved);
  await credentials.delete(id);
}
