/*
 * Shows a workspace's name and icon and lets the user change both. The name is a workspace
 * setting: the rename dialog hands the new one to the setter, which saves it. The icon takes a
 * longer path: a button opens a hidden file input, the chosen file is written through the app
 * bridge, and then the list of workspaces is refreshed so that the new icon appears.
 */
import type { Workspace } from '@zorva-agent/core';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { type ChangeEvent, useRef, useState, useTransition } from 'react';
import { refreshWorkspaces } from '@/atoms/workspaces.ts';
import { WorkspaceIcon } from '@/components/entities/workspace-icon.tsx';
import { readBase64 } from '@/components/input/attachments.ts';
import { SettingsCard } from '@/components/settings/settings-card.tsx';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { SettingsSection } from '@/components/settings/settings-section.tsx';
import { Button } from '@/components/ui/button.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { Rename } from './page-parts.tsx';
import { useWorkspaceSetting } from './use-workspace-settings.ts';

/**
 * Image types that can be stored, with the extension each one gets. The keys also form the filter
 * of the file chooser, so a new entry extends both.
 */
const ICON_EXTENSIONS = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/svg+xml', 'svg'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
]);

export function WorkspaceInfoSection({ workspace }: { workspace: Workspace }) {
  const { value: name = '', set: setName } = useWorkspaceSetting(workspace.id, 'name');
  const [isRenaming, setRenaming] = useState(false);
  // The transition stays pending until the promise from `storeIcon` settles, so the spinner and
  // the disabled button cover reading, writing and refreshing.
  const [isUploading, startUpload] = useTransition();
  const chooser = useRef<HTMLInputElement>(null);

  function upload({ target }: ChangeEvent<HTMLInputElement>) {
    // Must come before the reset below, which also empties the input's file list.
    const file = target.files?.[0];
    target.value = ''; // Allows the same file to be chosen again.
    if (file) startUpload(() => storeIcon(workspace.id, file));
  }

  return (
    <SettingsSection title="ワークスペース情報">
      <SettingsCard>
        <SettingsRow label="名前" description={name || '無題'}>
          <Button variant="outline" size="sm" onClick={() => setRenaming(true)}>
            編集
          </Button>
        </SettingsRow>
        <SettingsRow label="アイコン">
          {isUploading ? (
            <Spinner className="mx-2" />
          ) : (
            <WorkspaceIcon workspace={workspace} className="size-8 rounded-full text-sm" />
          )}
          <Button variant="outline" size="sm" disabled={isUploading} onClick={() => chooser.current?.click()}>
            {isUploading ? 'アップロード中...' : '変更'}
          </Button>
          <input ref={chooser} hidden type="file" accept={[...ICON_EXTENSIONS.keys()].join()} onChange={upload} />
        </SettingsRow>
      </SettingsCard>
      {isRenaming && (
        <Rename
          title="ワークスペース名を変更"
          placeholder="ワークスペース名を入力..."
          name={name}
          onRename={setName}
          onClose={() => setRenaming(false)}
        />
      )}
    </SettingsSection>
  );
}

/**
 * Catches its own failures, because an error that escaped from the transition would reach the
 * nearest error boundary and replace the page.
 */
async function storeIcon(workspaceId: string, file: File): Promise<void> {
  try {
    const extension = ICON_EXTENSIONS.get(file.type);
    // The chooser's filter is only a hint, so a file of another type can still arrive here, or one
    // whose type is unknown to the browser.
    if (!extension) throw new Error(`Invalid file type: ${file.type}`);
    await window.appBridge.writeWorkspaceImage(workspaceId, `./icon.${extension}`, await readBase64(file), file.type);
    await refreshWorkspaces();
  } catch (error) {
    reportFailure('アイコンを保存できませんでした', error);
  }
}
