import type { WorkspaceSettings } from '../../../shared/records.ts';
import { type Loaded, useChange, useLoaded } from './use-setting.ts';

export interface LoadedWorkspaceSettings extends Loaded<WorkspaceSettings> {
  workspaceId: string;
}

/** For one workspace: key the component by it. */
export function useWorkspaceSettings(workspaceId: string): LoadedWorkspaceSettings {
  const loaded = useLoaded(async () => {
    const settings = await window.appBridge.getWorkspaceSettings(workspaceId);
    if (!settings) throw new Error(`Workspace not found: ${workspaceId}`);
    return settings;
  });
  return { ...loaded, workspaceId };
}

/** Setting no value clears it. */
export function useWorkspaceSetting<Key extends keyof WorkspaceSettings>(settings: LoadedWorkspaceSettings, key: Key) {
  return useChange(settings.value?.[key], async (value) => {
    await window.appBridge.updateWorkspaceSetting(settings.workspaceId, key, value);
    await settings.reload();
  });
}
