import { fileName } from '@zorva-agent/ui/lib/file-kinds.ts';
import { useState } from 'react';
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

  return (
    <WorkspaceForm
      {...form}
      title="既存のフォルダを選択"
      description="ワークスペースとして使うフォルダを選んでください。"
      button={{ children: '開く', loadingText: '開いています...', disabled: !folder || !name.trim() }}
      // Passes on the name only if the user has changed it. If the folder is already a workspace, the suggested name
      // would otherwise replace the workspace's own name.
      onSubmit={() => onCreate(folder, name === suggestedName ? undefined : name.trim())}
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
