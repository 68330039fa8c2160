import type { LoadedSkill } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { toast } from 'sonner';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { ItemMenu } from '@/components/ui/item-menu.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { openInNewWindow, routes } from '@/lib/navigate.ts';

interface SkillMenuProps {
  skill: LoadedSkill;
  /** The toasts of a deletion. */
  texts?: { deleted: string; failed: string };
  onDeleted?: () => void;
}

/**
 * A skill's menu entries, in its row and on its page. The main process finds a slug in the workspace's folder only: for
 * a global or a project's skill that is nothing, or another skill which this one hides.
 */
export function SkillMenu({ skill, texts, onDeleted }: SkillMenuProps) {
  const workspaceId = useAtomValue(windowWorkspaceIdAtom) ?? '';
  const { slug, path, source } = skill;
  const isOwn = source === 'workspace';

  async function deleteSkill(): Promise<void> {
    try {
      await window.appBridge.deleteSkill(workspaceId, slug);
      toast.success(texts?.deleted ?? `Deleted skill: ${slug}`);
      // Or the list would choose the deleted one again.
      await workspaceData.skills.reload();
      onDeleted?.();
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
