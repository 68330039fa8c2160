import { existsSync, readFileSync, rmSync } from 'node:fs';
import { getCredentialManager } from '../credentials/index.ts';
import { safeJsonParse } from '../utils/index.ts';
import { ensureDefaultWorkspacesDir, getWorkspacePath } from '../workspaces/index.ts';
import { getConfigPath, loadStoredConfig, parseConfig, saveConfig } from './stored-config.ts';
import { WORKSPACES_DATA_DIR } from './workspace-data.ts';
import { addWorkspace, syncWorkspaces } from './workspace-list.ts';

// From nothing to a configuration with a workspace, and back.

/**
 * Called at the start, before the first window: makes a configuration and a workspace where they are missing. Returns
 * where a damaged configuration is kept, so that the user can be told; null when there was none. Fails when the file
 * cannot be read at all: its content is not lost, and comes back with the disk or the permission.
 */
export function ensureUsableConfig(): string | null {
  let keptFile: string | null = null;
  if (!isUsable(getConfigPath())) {
    keptFile = saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
    syncWorkspaces();
  }
  if (loadStoredConfig()?.workspaces.length === 0) {
    ensureDefaultWorkspacesDir();
    addWorkspace({ name: 'My Workspace', rootPath: getWorkspacePath('my-workspace') });
  }
  return keptFile;
}

function isUsable(file: string): boolean {
  if (!existsSync(file)) return false;
  const text = readFileSync(file, 'utf8');
  try {
    parseConfig(safeJsonParse(text));
    return true;
  } catch {
    return false;
  }
}

/** Forgets the workspaces, the settings and all credentials. The workspace folders stay. */
export async function clearAllConfig(): Promise<void> {
  rmSync(getConfigPath(), { force: true });
  await getCredentialManager().clearAll();
  rmSync(WORKSPACES_DATA_DIR, { recursive: true, force: true });
}
