import { existsSync, readFileSync, rmSync } from 'node:fs';
import { getCredentialManager } from '../credentials/index.ts';
import { keepDamagedFile, safeJsonParse } from '../utils/index.ts';
import { ensureDefaultWorkspacesDir, getWorkspacePath } from '../workspaces/index.ts';
import { getConfigPath, loadStoredConfig, parseConfig, saveConfig } from './stored-config.ts';
import { WORKSPACES_DATA_DIR } from './workspace-data.ts';
import { addWorkspace, syncWorkspaces } from './workspace-list.ts';

// From nothing to a configuration with a workspace, and back.

/**
 * For the start, before the first window: afterwards there is a configuration, and a workspace in it. Answers where a
 * damaged configuration is kept, which the user has to know; null when there was none. Fails when the file cannot be
 * read at all: what it holds is not lost then, and comes back with the disk or the permission.
 */
export function ensureUsableConfig(): string | null {
  const file = getConfigPath();
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const keptFile = keepDamagedFile(file, () => parseConfig(safeJsonParse(text)));
  if (!existsSync(file)) saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  if (keptFile) syncWorkspaces();
  if (loadStoredConfig()?.workspaces.length === 0) {
    ensureDefaultWorkspacesDir();
    addWorkspace({ name: 'My Workspace', rootPath: getWorkspacePath('my-workspace') });
  }
  return keptFile;
}

/** Forgets the workspaces, the settings and all credentials. The workspace folders stay. */
export async function clearAllConfig(): Promise<void> {
  rmSync(getConfigPath(), { force: true });
  await getCredentialManager().clearAll();
  rmSync(WORKSPACES_DATA_DIR, { recursive: true, force: true });
}
