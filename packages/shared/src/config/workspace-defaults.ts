import { createLogger } from '../utils/index.ts';
import type { WorkspaceDefaults } from '@zorva-agent/core';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../workspaces/index.ts';
import { loadStoredConfig } from './stored-config.ts';

const log = createLogger('config');

/**
 * Saves the defaults of every workspace for which `change` answers other ones. A workspace that cannot be written, on a
 * drive that is read-only perhaps, holds up no other and not the caller: `failure` is logged.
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
