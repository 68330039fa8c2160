import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger, isEntryName } from '../utils/index.ts';

const log = createLogger('config');

// Data of a workspace that is stored outside its folder: its agents, and the single conversation and plan that older
// versions kept for each workspace.

export const WORKSPACES_DATA_DIR = join(CONFIG_DIR, 'workspaces');

export function getWorkspaceDataPath(workspaceId: string): string {
  if (!isEntryName(workspaceId)) throw new Error(`Not a workspace id: ${workspaceId}`);
  return join(WORKSPACES_DATA_DIR, workspaceId);
}

/**
 * Deletes all data that is stored for the workspace outside its folder. A failure is only logged, because the workspace
 * is already removed from the list.
 */
export function deleteWorkspaceData(workspaceId: string): void {
  try {
    rmSync(getWorkspaceDataPath(workspaceId), { recursive: true, force: true });
  } catch (error) {
    const path = join(WORKSPACES_DATA_DIR, workspaceId);
    log.error(`Failed to delete workspace data directory: ${path}`, error);
  }
}
