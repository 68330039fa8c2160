import type { WorkspaceDefaults } from '@zorva-agent/core';
import {
  changeWorkspaceDefaults,
  getDefaultLlmConnection,
  getLlmConnection,
  getModelId,
  getModelsForProviderType,
} from '@zorva-agent/shared/config';

// A workspace can only use a model that its connection offers. These functions remove the workspace's model if its
// connection has changed and no longer offers that model.

/** Call this after the application's default connection has changed. It checks the workspaces that use the default. */
export function followDefaultConnection(): void {
  changeWorkspaceDefaults(
    (defaults) => (defaults.defaultLlmConnection ? defaults : withOfferedModel(defaults)),
    "Failed to remove a workspace's model:",
  );
}

/** Call this after the address of a connection has changed. It checks the workspaces that use the connection. */
export function followMovedConnection(slug: string): void {
  changeWorkspaceDefaults(
    (defaults) => (connectionOf(defaults) === slug ? withOfferedModel(defaults) : defaults),
    "Failed to remove a workspace's model:",
  );
}

/**
 * Removes the workspace's model if its connection does not offer the model, because every request for it would fail.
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
