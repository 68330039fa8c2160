import { getOrCreateLatestSession } from '../../sessions/index.ts';
import { loadUndamagedConfig, saveConfig } from '../stored-config.ts';

// For other programs that use these files. The application itself does not use this module.

/**
 * Makes a workspace the active one. Returns the workspace and the session to show, or null if the workspace does not
 * exist.
 */
export async function switchWorkspaceAtomic(id: string) {
  const workspace = loadUndamagedConfig()?.workspaces.find((entry) => entry.id === id);
  if (!workspace) return null;
  const session = await getOrCreateLatestSession(workspace.rootPath);

  // Reads the configuration again, because it may have changed during the `await`.
  const config = loadUndamagedConfig();
  const entry = config?.workspaces.find((each) => each.id === id);
  if (!config || !entry) return null;
  entry.lastAccessedAt = Date.now();
  saveConfig({ ...config, activeWorkspaceId: id });
  return { workspace: entry, session };
}
