import { fileName } from '@zorva-agent/ui/lib/file-kinds.ts';
import { useState } from 'react';
import { store } from '@/atoms/store.ts';
import { workspacesAtom } from '@/atoms/workspaces.ts';
import { confirm } from '@/components/ui/confirm.tsx';
import { type AddWorkspaceStepProps, BrowseButton, FolderPath, NameField, WorkspaceForm } from './workspace-form.tsx';

export function AddWorkspaceStep_OpenFolder({ onCreate, ...form }: AddWorkspaceStepProps) {
  const [folder, setFolder] = useState('');
  const [name, setName] = useState('');
  const suggestedName = fileName(folder) || folder;

  function choose(chosen: string): void {
    form.onClearError();
    setFolder(chosen);
    setName(fileName(chosen) || chosen);
  }

  async function open(): Promise<void> {
    if (!(await isTrusted(folder))) return;
    // Passes on the name only if the user has changed it. If the folder is already a workspace, the suggested name would
    // otherwise replace the workspace's own name.
    onCreate(folder, name === suggestedName ? undefined : name.trim());
  }

  return (
    <WorkspaceForm
      {...form}
      title="既存のフォルダを選択"
      description="ワークスペースとして使うフォルダを選んでください。"
      button={{ children: '開く', loadingText: '開いています...', disabled: !folder || !name.trim() }}
      onSubmit={open}
    >
      <div className="flex items-center gap-3 rounded-xl border p-3 text-sm">
        <div className="min-w-0 flex-1">
          {folder ? (
            <FolderPath path={folder} />
          ) : (
            <span className="text-muted-foreground">フォルダが選択されていません</span>
          )}
        </div>
        <BrowseButton onChoose={choose} />
      </div>
      {folder && <NameField value={name} isCreating={form.isCreating} onChange={setName} />}
    </WorkspaceForm>
  );
}

/**
 * Asks the user about a folder that contains a workspace's settings, because a stranger may have written them. A cloned
 * project can contain such files too.
 */
async function isTrusted(folder: string): Promise<boolean> {
  if (store.get(workspacesAtom).some(({ rootPath }) => rootPath === folder)) return true;
  if (!(await window.appBridge.hasWorkspaceFiles(folder))) return true;
  return confirm({
    title: 'このフォルダを信頼しますか？',
    description:
      'フォルダにワークスペースの設定が含まれています。設定によっては、エージェントの操作やプログラムが確認なしに実行されます。作成者を信頼できる場合だけ開いてください。',
    confirmLabel: '信頼して開く',
  });
}
