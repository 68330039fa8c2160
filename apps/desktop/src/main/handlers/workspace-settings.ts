import type { WorkspaceConfig } from '@zorva-agent/core';
import { getLlmConnection, getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import { loadConfigDefaults } from '@zorva-agent/shared/defaults';
import { permissionMode, thinkingLevel } from '@zorva-agent/shared/validation';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { WorkspaceSettings } from '../../shared/records.ts';
import { withOfferedModel } from '../connections/workspace-models.ts';
import { check, type FieldsOf, flag, getWorkspaceOrThrow, taking, text, texts } from './arguments.ts';
import { asOutcome } from './replies.ts';
import type { Handlers, Services } from './types.ts';

const settingsSchema = z
  .object({
    name: text.trim(),
    model: text,
    enabledSourceSlugs: texts,
    permissionMode,
    cyclablePermissionModes: z.array(permissionMode),
    thinkingLevel,
    workingDirectory: text,
    localMcpEnabled: flag,
    defaultLlmConnection: text,
  } satisfies FieldsOf<WorkspaceSettings>)
  .partial();

export function workspaceSettingsHandlers({ windows }: Services) {
  const update = (workspaceId: string, changes: WorkspaceSettings) => {
    const { rootPath } = getWorkspaceOrThrow(workspaceId);
    const config = loadWorkspaceConfig(rootPath);
    if (!config) throw new Error(`Failed to load workspace config: ${workspaceId}`);
    saveWorkspaceConfig(rootPath, withSettings(config, changes));
    windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
  };

  return {
    [IPC_CHANNELS.WORKSPACE_SETTINGS_GET]: taking([text], (_, workspaceId) => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      return workspace && toSettings(loadWorkspaceConfig(workspace.rootPath));
    }),
    [IPC_CHANNELS.WORKSPACE_SETTINGS_UPDATE]: taking([text, text, z.unknown()], (_, workspaceId, key, value) => {
      const keys = Object.keys(settingsSchema.shape);
      if (!keys.includes(key)) throw new Error(`Invalid workspace setting key: ${key}. Valid keys: ${keys.join(', ')}`);
      const changes = check(settingsSchema, { [key]: value ?? undefined });
      const slug = changes.defaultLlmConnection;
      if (slug !== undefined && !getLlmConnection(slug)) throw new Error(`LLM connection "${slug}" not found`);
      update(workspaceId, changes);
    }),
    [IPC_CHANNELS.LLM_CONNECTION_SET_WORKSPACE_DEFAULT]: taking([text, text.nullable()], (_, workspaceId, slug) =>
      asOutcome('Failed to set workspace default LLM connection', () => {
        if (slug && !getLlmConnection(slug)) throw new Error('Connection not found');
        update(workspaceId, { defaultLlmConnection: slug || undefined });
      }),
    ),
  } satisfies Partial<Handlers>;
}

function toSettings(config: WorkspaceConfig | null): WorkspaceSettings {
  const defaults = settingsSchema.parse(config?.defaults ?? {});
  const localMcpEnabled = config?.localMcpServers?.enabled ?? true;
  return {
    ...defaults,
    name: config?.name,
    localMcpEnabled,
    enabledSourceSlugs: defaults.enabledSourceSlugs ?? [],
    // The permission mode of new sessions: the workspace's own, or else the application's default.
    permissionMode: defaults.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode,
  };
}

/** Returns the configuration with the changed settings. If a setting is undefined in `changes`, it is removed. */
function withSettings(config: WorkspaceConfig, changes: WorkspaceSettings): WorkspaceConfig {
  const { name = config.name, localMcpEnabled: enabled = true, ...changedDefaults } = changes;
  const defaults = { ...config.defaults, ...changedDefaults };
  return {
    ...config,
    name,
    ...('localMcpEnabled' in changes && { localMcpServers: { ...config.localMcpServers, enabled } }),
    defaults: 'defaultLlmConnection' in changes ? withOfferedModel(defaults) : defaults,
  };
}
