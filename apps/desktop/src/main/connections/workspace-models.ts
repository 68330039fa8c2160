import type { WorkspaceDefaults } from '@zorva-agent/core';
import {
  changeWorkspaceDefaults,
  getDefaultLlmConnection,
  getLlmConnection,
  getModelId,
  getModelsForProviderType,
} from '@zorva-agent/shared/config';

// A workspace's model has to be one that its connection offers.

/** After another connection has become the application's default, for the workspaces that follow it. */
export function followDefaultConnection(): void {
  changeWorkspaceDefaults(
    (defaults) => (defaults.defaultLlmConnection ? defaults : withOfferedModel(defaults)),
    "Failed to remove a workspace's model:",
  );
}

/** After a connection has been given another address, for the workspaces that use it. */
export function followMovedConnection(slug: string): void {
  changeWorkspaceDefaults(
    (defaults) => (connectionOf(defaults) === slug ? withOfferedModel(defaults) : defaults),
    "Failed to remove a workspace's model:",
  );
}

/** Without the model of a connection that the workspace no longer uses: the new one would be asked for it. */
export function withOfferedModel(defaults: WorkspaceDefaults): WorkspaceDefaults {
  const connection = getLlmConnection(connectionOf(defaults));
  if (!connection || !defaults.model) return defaults;
  const { models, providerType, defaultModel } = connection;
  const offered = [defaultModel, ...(models?.length ? models : getModelsForProviderType(providerType)).map(getModelId)];
  return offered.includes(defaults.model) ? defaults : { ...defaults, model: undefined };
}

function connectionOf(defaults: WorkspaceDefaults): string {
  return defaults.defaultLlmConnection ?? getDefaultLlmConnection() ?? '';
}
