/*
 * Gives the batch menu its data and actions for the selected sessions. The hook reads the
 * selection and the session data from atoms and works out at each render what the sessions share.
 * The actions use the ids of that render, and the helpers below run the changes and sum them up in
 * one toast.
 */
import { extractLabelId, hasLabel } from '@zorva-agent/shared/labels';
import { useAtomValue } from 'jotai';
import { toast } from 'sonner';
import { selectedIdsAtom, selection } from '@/atoms/selection.ts';
import {
  archiveSession,
  deleteSession,
  flagSession,
  isEmptySession,
  setSessionStatus,
  unflagSession,
} from '@/atoms/session-commands.ts';
import { getSessionSessionStatus } from '@/atoms/session-filter.ts';
import { getSessionMeta, sessionMetaMapAtom } from '@/atoms/sessions.ts';
import { toggleSessionsLabel } from '@/components/entities/session-actions.ts';
import { confirm } from '@/components/ui/confirm.tsx';

/** Returns what the selected sessions have in common, and actions for all of them. */
export function useBatch() {
  const ids = [...useAtomValue(selectedIdsAtom)];
  const metas = useAtomValue(sessionMetaMapAtom);
  // Ids without session data are dropped here, but `count` and the actions still use all ids.
  const sessions = ids.flatMap((id) => metas.get(id) ?? []);
  const [status = null, ...otherStatuses] = new Set(sessions.map(getSessionSessionStatus));
  // A label that all sessions share must also be on the first one, so only its labels need
  // checking.
  const labelIds = sessions[0]?.labels?.map(extractLabelId) ?? [];

  return {
    count: ids.length,
    activeStatusId: otherStatuses.length === 0 ? status : null,
    appliedLabelIds: new Set(labelIds.filter((id) => sessions.every(({ labels = [] }) => hasLabel(labels, id)))),
    allFlagged: sessions.length > 0 && sessions.every(({ isFlagged }) => isFlagged),
    setStatus: (statusId: string) => ids.forEach((id) => void setSessionStatus(id, statusId)),
    toggleLabel: (labelId: string) => toggleSessionsLabel(ids, labelId),
    flag: () => changeAll(ids, flagSession, '件のセッションにフラグを付けました'),
    unflag: () => changeAll(ids, unflagSession, '件のセッションのフラグを解除しました'),
    async archive() {
      // If nothing was archived, the selection stays.
      if (await changeAll(ids, archiveSession, '件のセッションをアーカイブしました')) selection.clearMultiSelect();
    },
    delete: () => deleteAll(ids),
  };
}

/**
 * Changes all sessions, and shows how many were changed. Returns whether any was changed. Each failure has a toast of
 * its own.
 */
async function changeAll(ids: string[], change: (id: string) => Promise<boolean>, done: string): Promise<boolean> {
  // The changes run at the same time. A failure must resolve to false, because a single rejection
  // would skip the toast for all.
  const count = (await Promise.all(ids.map((id) => change(id)))).filter(Boolean).length;
  if (count > 0) toast(`${count}${done}`);
  return count > 0;
}

async function deleteAll(ids: string[]): Promise<void> {
  // One session that is not empty is enough to ask about the whole batch.
  const isWanted =
    ids.every((id) => isEmptySession(getSessionMeta(id))) ||
    (await confirm({
      title: `${ids.length}件のセッションを削除しますか？`,
      description: 'この操作は元に戻せません。',
      confirmLabel: '削除',
      isDestructive: true,
    }));
  if (!isWanted) return;
  let count = 0;
  // Deletes one after another and stops at the first failure. If the third of five fails, the
  // toast reports 2 and the last two are not tried.
  for (const id of ids) {
    if (!(await deleteSession(id, true))) break;
    count++;
  }
  if (count > 0) toast(`${count}件のセッションを削除しました`);
}
