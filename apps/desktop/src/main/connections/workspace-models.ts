import type { WorkspaceDefaults } from '@zorva-agent/core';
import {
  changeWorkspaceDefaults,
  getDefaultLlmConnection,
  getLlmConnection,
  getModelId,
  getModelsForProviderType,
} from '@zorva-agent/shared/config';

// A workspace can only use a model that its connection offers. When a connection has changed, these functions remove a
// workspace's model that is no longer offered.

/**
 * Call this when another connection has become the application's default. Checks the workspaces that use the default
 * connection.
 */
export function followDefaultConnection(): void {
  changeWorkspaceDefaults(
    (defaults) => (defaults.defaultLlmConnection ? defaults : withOfferedModel(defaults)),
    "Failed to remove a workspace's model:",
  );
}

/** Call this when the address of a connection has changed. Checks the workspaces that use this connection. */
export function followMovedConnection(slug: string): void {
  changeWorkspaceDefaults(
    (defaults) => (connectionOf(defaults) === slug ? withOfferedModel(defaults) : defaults),
    "Failed to remove a workspace's model:",
  );
}

/**
 * Returns the workspace's settings without their model if the connection does not offer it. Every message would fail
 * with such a model.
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
