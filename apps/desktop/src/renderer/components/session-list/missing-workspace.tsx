/*
 * Tells the user that the workspace folder cannot be found, shows its last known path and offers
 * to take the workspace off the list. Removal goes through a confirmation and then the main
 * process; this component changes no list itself.
 */
import { useAtomValue } from 'jotai';
import { Unplug } from 'lucide-react';
import { workspacesAtom } from '@/atoms/workspaces.ts';
import { Button } from '@/components/ui/button.tsx';
import { confirm } from '@/components/ui/confirm.tsx';
import { EmptyList } from '@/components/ui/empty.tsx';
import { reportFailure } from '@/lib/failure.ts';
import type { Workspace } from '../../../shared/types.ts';

/** Shown in place of the sessions while the folder of the workspace is missing. */
export function MissingWorkspace({ workspace: { id, name, rootPath } }: { workspace: Workspace }) {
  // Adds the sentence about creating a new workspace. With two or more workspaces the entry is
  // `false`, and `filter(Boolean)` drops it before the lines are joined.
  const isOnlyWorkspace = useAtomValue(workspacesAtom).length === 1;

  async function remove(): Promise<void> {
    const isConfirmed = await confirm({
      title: `ワークスペース「${name}」を一覧から外しますか？`,
      description: [
        'このワークスペースのエージェントと、ソースのAPIキーやサインインも削除されます。フォルダが後で戻っても、元に戻りません。',
        'フォルダを移動した場合は、先に新しい場所を開くと、APIキーやサインインが引き継がれます。',
        isOnlyWorkspace && 'ほかにワークスペースがないので、新しいワークスペースを作成します。',
      ]
        .filter(Boolean)
        .join('\n'),
      confirmLabel: '一覧から外す',
      isDestructive: true,
    });
    if (!isConfirmed) return;
    // The click handler discards the promise, so a failed removal has to be reported here or the
    // user would not learn of it.
    await window.appBridge
      .removeMissingWorkspace(id)
      .catch((error: unknown) => reportFailure('ワークスペースを一覧から外せませんでした', error));
  }

  return (
    <EmptyList
      icon={<Unplug />}
      title="ワークスペースのフォルダが見つかりません"
      description="ドライブやネットワークの接続を確認してください。フォルダが戻ると、セッションが自動で表示されます。"
    >
      <span className="text-xs wrap-anywhere text-muted-foreground select-text">{rootPath}</span>
      <Button variant="outline" size="sm" onClick={() => void remove()}>
        一覧から外す
      </Button>
    </EmptyList>
  );
}
