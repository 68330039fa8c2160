import { useAtomValue } from 'jotai';
import { useResource } from '@/atoms/resource.ts';
import { settingsResourceAtomFamily } from '@/atoms/workspace-data.ts';
import { useChange } from '@/hooks/use-setting.ts';
import type { WorkspaceSettings } from '../../../shared/records.ts';

/** Returns one setting of a workspace. Setting it to undefined removes the stored value. */
export function useWorkspaceSetting<Key extends keyof WorkspaceSettings>(workspaceId: string, key: Key) {
  const { value: settings, reload } = useWorkspaceSettings(workspaceId);
  return useChange(settings?.[key], async (value) => {
    await window.appBridge.updateWorkspaceSetting(workspaceId, key, value);
    await reload();
  });
}

/** The value is undefined until the settings have been read. */
export function useWorkspaceSettings(workspaceId: string) {
  return useResource(useAtomValue(settingsResourceAtomFamily(workspaceId)));
}
