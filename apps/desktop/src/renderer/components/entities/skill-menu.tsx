import type { LoadedSkill } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { toast } from 'sonner';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { ItemMenu } from '@/components/ui/item-menu.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, openInNewWindow, routes } from '@/lib/navigate.ts';
import { isSkillsNavigation } from '../../../shared/navigation.ts';

interface SkillMenuProps {
  skill: LoadedSkill;
  /** The texts of the toasts after a deletion. */
  texts?: { deleted: string; failed: string };
}

/**
 * The menu entries for a skill, in its row and on its page. Only a skill of the workspace can be deleted, because the
 * main process looks for the slug only in the workspace's folder. For another skill, it would find nothing there, or a
 * different skill with the same slug.
 */
export function SkillMenu({ skill, texts }: SkillMenuProps) {
  const workspaceId = useAtomValue(windowWorkspaceIdAtom) ?? '';
  const { slug, path, source } = skill;
  const isOwn = source === 'workspace';

  async function deleteSkill(): Promise<void> {
    try {
      await window.appBridge.deleteSkill(workspaceId, slug);
      toast.success(texts?.deleted ?? `Deleted skill: ${slug}`);
      // Reloads the list first, because the list would otherwise select the deleted skill again.
      await workspaceData.skills.reload();
      const state = store.get(navigationStateAtom);
      if (isSkillsNavigation(state) && state.details?.skillSlug === slug) navigate(routes.view.skills());
    } catch (error) {
      reportFailure(texts?.failed ?? 'スキルの削除に失敗しました', error);
    }
  }

  return (
    <ItemMenu
      onOpenInNewWindow={() => openInNewWindow(routes.view.skills(slug))}
      onShowInFinder={() =>
        isOwn ? window.appBridge.openSkillInFinder(workspaceId, slug) : window.appBridge.showInFolder(path)
      }
      deleteLabel="スキルを削除"
      onDelete={isOwn ? deleteSkill : undefined}
    />
  );
}
