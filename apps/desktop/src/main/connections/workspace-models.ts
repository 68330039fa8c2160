import type { WorkspaceDefaults } from '@zorva-agent/core';
import {
  changeWorkspaceDefaults,
  getDefaultLlmConnection,
  getLlmConnection,
  getModelId,
  getModelsForProviderType,
} from '@zorva-agent/shared/config';

// A workspace's model must be one that its connection offers.

/**
 * Call this after a change of the application's default connection. It corrects the workspaces that use the default.
 */
export function followDefaultConnection(): void {
  changeWorkspaceDefaults(
    (defaults) => (defaults.defaultLlmConnection ? defaults : withOfferedModel(defaults)),
    "Failed to remove a workspace's model:",
  );
}

/** Call this after a change of a connection's address. It corrects the workspaces that use the connection. */
export function followMovedConnection(slug: string): void {
  changeWorkspaceDefaults(
    (defaults) => (connectionOf(defaults) === slug ? withOfferedModel(defaults) : defaults),
    "Failed to remove a workspace's model:",
  );
}

/**
 * Removes the model if the workspace's connection does not offer it. Otherwise the connection would be asked for it.
 */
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
