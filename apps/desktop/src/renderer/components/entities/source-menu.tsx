import type { LoadedSource } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { toast } from 'sonner';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { ItemMenu } from '@/components/ui/item-menu.tsx';
import { navigateToSource } from '@/context/navigation/router.ts';
import { reportFailure } from '@/lib/failure.ts';
import { openInNewWindow, routes } from '@/lib/navigate.ts';
import { isSourcesNavigation } from '../../../shared/navigation.ts';

interface SourceMenuProps {
  source: LoadedSource;
  /** The texts of the toasts after a deletion. */
  texts?: { deleted: string; failed: string };
}

/** The menu entries for a source, in its row and on its page. */
export function SourceMenu({ source, texts }: SourceMenuProps) {
  const workspaceId = useAtomValue(windowWorkspaceIdAtom);
  const sourceSlug = source.config.slug;

  async function deleteSource(): Promise<void> {
    if (!workspaceId) return;
    try {
      await window.appBridge.deleteSource(workspaceId, sourceSlug);
      toast.success(texts?.deleted ?? 'Deleted source');
      // Reloads the list first, because the list would otherwise select the deleted source again.
      await workspaceData.sources.reload();
      const state = store.get(navigationStateAtom);
      if (isSourcesNavigation(state) && state.details?.sourceSlug === sourceSlug) navigateToSource();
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
