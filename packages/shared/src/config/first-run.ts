import { existsSync, readFileSync, rmSync } from 'node:fs';
import { getCredentialManager } from '../credentials/index.ts';
import { safeJsonParse } from '../utils/index.ts';
import { ensureDefaultWorkspacesDir, getWorkspacePath } from '../workspaces/index.ts';
import { getConfigPath, loadStoredConfig, parseConfig, saveConfig } from './stored-config.ts';
import { WORKSPACES_DATA_DIR } from './workspace-data.ts';
import { addWorkspace, syncWorkspaces } from './workspace-list.ts';

/**
 * Creates the configuration and a workspace if they are missing. Must run before the first window opens. If the
 * configuration was damaged, keeps the damaged file and returns its new path, so that the user can be told. Otherwise
 * returns null. Throws if the file exists but cannot be read, because it may become readable again and must not be
 * replaced.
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

/** Deletes the list of workspaces, the settings and all credentials. Keeps the folders of the workspaces. */
export async function clearAllConfig(): Promise<void> {
  rmSync(getConfigPath(), { force: true });
  await getCredentialManager().clearAll();
  rmSync(WORKSPACES_DATA_DIR, { recursive: true, force: true });
}
