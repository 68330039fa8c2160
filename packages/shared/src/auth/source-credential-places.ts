import { existsSync } from 'node:fs';
import { basename, dirname, isAbsolute } from 'node:path';
import type { CredentialId, FolderSourceConfig, StoredCredential } from '@zorva-agent/core';
import { loadUndamagedConfig } from '../config/index.ts';
import { credentialScopeOf, getCredentialManager } from '../credentials/index.ts';
import { getServerUrl, loadSourceConfig, sourceExists } from '../sources/index.ts';
import { createLogger } from '../utils/index.ts';
import { isValidWorkspace, loadWorkspaceConfig } from '../workspaces/index.ts';

const log = createLogger('auth');

// A source's credential is kept under the path of its workspace's folder. Earlier versions kept it under the folder's name,
// which several workspaces may have.

export interface SourceCredential extends StoredCredential {
  /** The id in the workspace's own file. It stays the same when the folder is moved, and a copy has it too. */
  folderId?: string;
}

/**
 * Moves what earlier versions have stored to where it is looked for now. What may belong to several workspaces stays where
 * it is, and is used by none. So does what belongs to a folder that is out of reach.
 */
export async function migrateSourceCredentials(): Promise<void> {
  try {
    for (const id of await getCredentialManager().list()) {
      if (!id.workspaceId || !id.sourceId || isAbsolute(id.workspaceId)) continue;
      const [owner, ...others] = findFormerOwners(id.workspaceId, id.sourceId);
      if (owner && others.length === 0) await moveTo(owner, id);
    }
  } catch (error) {
    // The application can do without. The next start tries it again.
    log.error('Cannot move the stored credentials of sources:', error);
  }
}

/**
 * Gives a workspace that was just added the sign-ins that it had in another place. Only then: later, a copy could take over
 * those of a workspace that was deleted.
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

/** Deletes the source's credentials of every type. */
export async function deleteSourceCredentials(root: string, slug: string): Promise<void> {
  const credentials = getCredentialManager();
  await credentials.deleteSourceCredentials(credentialScopeOf(root), slug);
  // One of an earlier version may belong to a workspace whose folder has the same name.
  const owners = findFormerOwners(basename(root), slug);
  if (owners.length === 0 || owners.includes(root)) await credentials.deleteSourceCredentials(basename(root), slug);
}

/** Who may have stored a credential under the name of a folder. A workspace that is out of reach may have any source. */
function findFormerOwners(folderName: string, slug: string): string[] {
  const roots = (loadUndamagedConfig()?.workspaces ?? []).map(({ rootPath }) => rootPath);
  return roots.filter((root) => basename(root) === folderName && (!isValidWorkspace(root) || sourceExists(root, slug)));
}

/** Whether a workspace is no longer in a folder. When the folder around it is missing too, its drive is not connected. */
function hasLeft(root: string, folderId: string): boolean {
  if (!isValidWorkspace(root)) return existsSync(dirname(root));
  const config = loadWorkspaceConfig(root);
  return config !== null && config.id !== folderId;
}

/** What a credential notes of the source that it was given for. */
export function bindingOf(root: string, config: FolderSourceConfig): Pick<SourceCredential, 'origin' | 'folderId'> {
  return { origin: getServerUrl(config)?.origin, folderId: loadWorkspaceConfig(root)?.id };
}

async function moveTo(root: string, id: CredentialId): Promise<void> {
  const credentials = getCredentialManager();
  const credential: SourceCredential | null = await credentials.get(id);
  const config = loadSourceConfig(root, id.sourceId ?? '');
  const newId = { ...id, workspaceId: credentialScopeOf(root) };
  if (!credential || !config || (await credentials.get(newId))) return;
  const moved: SourceCredential = { ...bindingOf(root, config), ...credential };
  await credentials.set(newId, moved);
  await credentials.delete(id);
}
