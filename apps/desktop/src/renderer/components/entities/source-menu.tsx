import type { LoadedSource } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { toast } from 'sonner';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { ItemMenu } from '@/components/ui/item-menu.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { openInNewWindow, routes } from '@/lib/navigate.ts';

interface SourceMenuProps {
  source: LoadedSource;
  /** The toasts of a deletion. */
  texts?: { deleted: string; failed: string };
  onDeleted?: () => void;
}

/** A source's menu entries, in its row and on its page. */
export function SourceMenu({ source, texts, onDeleted }: SourceMenuProps) {
  const workspaceId = useAtomValue(windowWorkspaceIdAtom);
  const sourceSlug = source.config.slug;

  async function deleteSource(): Promise<void> {
    if (!workspaceId) return;
    try {
      await window.appBridge.deleteSource(workspaceId, sourceSlug);
      toast.success(texts?.deleted ?? 'Deleted source');
      // Or the list would choose the deleted one again.
      await workspaceData.sources.reload();
      onDeleted?.();
    } catch (error) {
      reportFailure(texts?.failed ?? 'ソースの削除に失敗しました', error);
    }
  }

  return (
    <ItemMenu
      onOpenInNewWindow={() => openInNewWindow(routes.view.sources({ sourceSlug }))}
      onShowInFinder={() => window.appBridge.showInFolder(source.folderPath)}
      deleteLabel="ソースを削除"
      onDelete={deleteSource}
    />
  );
}
