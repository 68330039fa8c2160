/*
 * Runs the actions behind the session menus and tells the user the result in a toast. The session
 * commands from the atoms resolve to a truthy value on success, and a falsy one ends the action
 * without a toast. Work that goes through `window.appBridge` or the clipboard runs inside
 * `orToast`, which catches a failure and reports it under the title given by the action.
 * `succeeded` connects the two styles of failure, because it turns an unsuccessful outcome into an
 * exception that `orToast` can catch.
 */
import { toggleLabel } from '@zorva-agent/shared/labels';
import { toast } from 'sonner';
import {
  archiveSession,
  deleteSession,
  flagSession,
  setSessionLabels,
  unarchiveSession,
  unflagSession,
} from '@/atoms/session-commands.ts';
import { getSessionMeta } from '@/atoms/sessions.ts';
import { reportFailure } from '@/lib/failure.ts';
import type { Outcome } from '../../../shared/records.ts';

// The actions of the session menus, with their toasts. A toast reports a success only after the action has succeeded.

const UNDOABLE = {
  flag: { run: flagSession, undo: unflagSession, title: 'フラグを付けたよ', description: 'フラグ付きに追加しました' },
  unflag: { run: unflagSession, undo: flagSession, title: 'フラグを外したよ', description: 'フラグ付きから外しました' },
  archive: {
    run: archiveSession,
    undo: unarchiveSession,
    title: 'アーカイブしたよ',
    description: 'アーカイブに移動しました',
  },
  unarchive: {
    run: unarchiveSession,
    undo: archiveSession,
    title: '復元したよ',
    description: 'アーカイブから戻しました',
  },
};

/**
 * One table entry holds the command, its inverse and the texts. For example, 'archive' runs
 * `archiveSession`, and the button in its toast runs `unarchiveSession` with the same id. The undo
 * calls the command directly and not this function, so it does not offer another undo.
 */
export async function changeWithUndo(change: keyof typeof UNDOABLE, sessionId: string): Promise<void> {
  const { run, undo, title, description } = UNDOABLE[change];
  if (!(await run(sessionId))) return;
  toast(title, { description, action: { label: '元に戻す', onClick: () => void undo(sessionId) } });
}

export async function deleteWithToast(sessionId: string): Promise<void> {
  if (await deleteSession(sessionId)) toast('削除しました');
}

/** Reads the current labels at every call, so that several quick changes all take effect. */
export function toggleSessionsLabel(sessionIds: string[], labelId: string): void {
  // An id without metadata drops out here, because `flatMap` flattens the empty array to nothing.
  // The results below are matched by index, so they have to be read against this shortened list
  // and not against `sessionIds`.
  const sessions = sessionIds.flatMap((id) => getSessionMeta(id) ?? []);
  const toggled = toggleLabel(
    sessions.map(({ labels = [] }) => labels),
    labelId,
  );
  for (const [index, { id, labels }] of sessions.entries()) {
    const entries = toggled[index];
    // Compares by identity: if the result is the very array that the session already holds,
    // nothing is written for that session.
    if (entries && entries !== labels) void setSessionLabels(id, entries);
  }
}

export async function shareSession(sessionId: string): Promise<void> {
  await orToast('共有できなかったよ', async () => {
    const { url } = succeeded(await window.appBridge.sessionCommand(sessionId, { type: 'shareToViewer' }));
    // A success without a link counts as a failure, so the toasts below always have a link to
    // show.
    if (!url) throw new Error('Unknown error');
    // `openLink` reports its own failure, so its promise can be dropped here.
    const link = { description: url, action: { label: '開く', onClick: () => void openLink(url) } };
    // The session is already shared at this point. A rejected copy is therefore handled by the
    // second callback and does not reach `orToast`, which would say that the sharing itself
    // failed. Both toasts carry the link, so it can be opened even if it could not be copied.
    await navigator.clipboard.writeText(url).then(
      () => toast.success('リンクをコピーしたよ', link),
      () => toast.error('共有しましたが、リンクをコピーできませんでした', link),
    );
  });
}

export async function updateShare(sessionId: string): Promise<void> {
  await orToast('共有の更新に失敗したよ', async () => {
    succeeded(await window.appBridge.sessionCommand(sessionId, { type: 'updateShare' }));
    toast.success('共有を更新したよ');
  });
}

export async function revokeShare(sessionId: string): Promise<void> {
  await orToast('共有の停止に失敗したよ', async () => {
    succeeded(await window.appBridge.sessionCommand(sessionId, { type: 'revokeShare' }));
    toast.success('共有を停止したよ');
  });
}

export async function openLink(url: string): Promise<void> {
  await orToast('リンクを開けませんでした', () => window.appBridge.openUrl(url));
}

export async function copyLink(url: string): Promise<void> {
  await orToast('リンクをコピーできませんでした', async () => {
    await navigator.clipboard.writeText(url);
    toast.success('リンクをコピーしたよ');
  });
}

export async function refreshTitle(sessionId: string): Promise<void> {
  await orToast('タイトルの再生成に失敗したよ', async () => {
    const { title } = succeeded(await window.appBridge.sessionCommand(sessionId, { type: 'refreshTitle' }));
    // A successful outcome can lack a title, and then no toast appears.
    if (title !== undefined) toast.success('タイトルを更新したよ', { description: title });
  });
}

export async function openSessionInNewWindow(workspaceId: string, sessionId: string): Promise<void> {
  await orToast('ウィンドウを開けませんでした', () => window.appBridge.openSessionInNewWindow(workspaceId, sessionId));
}

export async function showSessionFolder(sessionId: string): Promise<void> {
  await orToast('フォルダを開けませんでした', () =>
    window.appBridge.sessionCommand(sessionId, { type: 'showInFinder' }),
  );
}

export async function copySessionPath(sessionId: string): Promise<void> {
  await orToast('パスをコピーできませんでした', async () => {
    const { path } = succeeded(await window.appBridge.sessionCommand(sessionId, { type: 'copyPath' }));
    await navigator.clipboard.writeText(path);
    toast.success('パスをコピーしたよ');
  });
}

/**
 * Awaits the work inside the `try`, so a rejection is caught as well as a direct throw, and
 * neither reaches the caller. A success toast belongs inside `work`, after the awaited call, where
 * a failure skips it.
 */
async function orToast(failure: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    reportFailure(failure, error);
  }
}

/**
 * Throws with the outcome's `error` text, so it has to be called inside `orToast` to be reported.
 * On success it returns the same object typed as `Fields`, which lets `shareSession` take `url`
 * out of it directly.
 */
function succeeded<Fields extends object>(outcome: Outcome<Fields>): Fields {
  if (!outcome.success) throw new Error(outcome.error);
  return outcome;
}
