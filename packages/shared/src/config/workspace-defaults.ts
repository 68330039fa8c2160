import type { WorkspaceDefaults } from '@zorva-agent/core';
import { createLogger } from '../utils/index.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../workspaces/index.ts';
import { loadStoredConfig } from './stored-config.ts';

const log = createLogger('config');

/**
 * Changes the defaults of all workspaces. Saves only those for which `change` returns a new object. If a workspace
 * cannot be written, for example on a read-only drive, logs `failure` and continues with the others.
 */
export function changeWorkspaceDefaults(
  change: (defaults: WorkspaceDefaults) => WorkspaceDefaults,
  failure: string,
): void {
  for (const { rootPath } of loadStoredConfig()?.workspaces ?? []) {
    const config = loadWorkspaceConfig(rootPath);
    if (!config) continue;
    const defaults = change(config.defaults);
    if (defaults === config.defaults) continue;
    try {
      saveWorkspaceConfig(rootPath, { ...config, defaults });
    } catch (error) {
      log.error(failure, error);
    }
  }
}
