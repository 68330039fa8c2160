/*
 * Builds the entries of a session's menu from its metadata, and renders again when that metadata
 * changes. The entry components come from the surrounding menu through `useMenuComponents`, so the
 * same code serves different kinds of menu. Selecting an entry calls an action or a session
 * command with the session's id, and the toasts come from those actions. Renaming is the
 * exception: it is handed to the caller through `onRename`.
 */
import { extractLabelId } from '@zorva-agent/shared/labels';
import { useAtomValue } from 'jotai';
import {
  AppWindow,
  Archive,
  ArchiveRestore,
  CloudUpload,
  Copy,
  Flag,
  FlagOff,
  FolderOpen,
  MailOpen,
  Pencil,
  RefreshCw,
  Trash2,
} from 'lucide-react';
import { markSessionUnread, setSessionStatus } from '@/atoms/session-commands.ts';
import { getSessionSessionStatus } from '@/atoms/session-filter.ts';
import { sessionMetaAtomFamily } from '@/atoms/sessions.ts';
import { useMenuComponents } from '@/components/ui/menu-context.tsx';
import { useCanShare } from '@/hooks/use-services.ts';
import { t } from '@/i18n/index.ts';
import { LabelSubmenu, StatusSubmenu, Submenu } from './menu-items.tsx';
import {
  changeWithUndo,
  copySessionPath,
  deleteWithToast,
  openSessionInNewWindow,
  refreshTitle,
  showSessionFolder,
  toggleSessionsLabel,
} from './session-actions.ts';
import { ShareMenuItems } from './share-menu-items.tsx';

/** All actions for a session, as entries of a dropdown menu or a context menu. */
export function SessionMenu({ sessionId, onRename }: { sessionId: string; onRename: () => void }) {
  const { MenuItem, Separator } = useMenuComponents();
  const session = useAtomValue(sessionMetaAtomFamily(sessionId));
  const canShare = useCanShare();
  // A session can be without metadata, for which the menu stays empty. This exit has to come after
  // the hooks, because React needs them to run in the same order at every render.
  if (!session) return null;
  // `labels` defaults to an empty array, so a session without labels gives a count of 0 and an
  // empty set. The entry for marking as unread needs a `lastFinalMessageId` and a session that is
  // not unread already.
  const { workspaceId, sharedUrl, isFlagged, isArchived, hasUnread, lastFinalMessageId, labels = [] } = session;
  // The same element is placed in one of two ways. A shared session has several link entries, so
  // they go into a submenu; an unshared one has a single entry, which stands directly in the menu
  // and only if `canShare` is true. A shared session keeps its submenu even when `canShare` is
  // false, so its link can still be revoked. The separator below follows the same condition, so it
  // does not appear alone at the top.
  const shareItems = <ShareMenuItems sessionId={sessionId} sharedUrl={sharedUrl} />;
  // Flag and archive each take one entry that offers the opposite of the current state: with
  // `isFlagged` true, it shows the icon and text for removing the flag and passes 'unflag'.
  return (
    <>
      {sharedUrl ? (
        <Submenu icon={<CloudUpload />} name="共有中">
          {shareItems}
        </Submenu>
      ) : (
        canShare && shareItems
      )}
      {(sharedUrl || canShare) && <Separator />}
      <StatusSubmenu
        activeStateId={getSessionSessionStatus(session)}
        onSelect={(statusId) => setSessionStatus(sessionId, statusId)}
      />
      <LabelSubmenu
        count={labels.length}
        appliedLabelIds={new Set(labels.map(extractLabelId))}
        onToggle={(labelId) => toggleSessionsLabel([sessionId], labelId)}
      />
      <MenuItem onSelect={() => changeWithUndo(isFlagged ? 'unflag' : 'flag', sessionId)}>
        {isFlagged ? <FlagOff /> : <Flag className="text-info" />}
        {isFlagged ? 'フラグを外す' : 'フラグを付ける'}
      </MenuItem>
      <MenuItem onSelect={() => changeWithUndo(isArchived ? 'unarchive' : 'archive', sessionId)}>
        {isArchived ? <ArchiveRestore /> : <Archive />}
        {isArchived ? 'アーカイブ解除' : 'アーカイブ'}
      </MenuItem>
      {lastFinalMessageId && !hasUnread && (
        <MenuItem onSelect={() => markSessionUnread(sessionId)}>
          <MailOpen />
          未読にする
        </MenuItem>
      )}
      <Separator />
      <MenuItem onSelect={() => onRename()}>
        <Pencil />
        名前を変更
      </MenuItem>
      <MenuItem onSelect={() => refreshTitle(sessionId)}>
        <RefreshCw />
        タイトルを再生成
      </MenuItem>
      <Separator />
      <MenuItem onSelect={() => openSessionInNewWindow(workspaceId, sessionId)}>
        <AppWindow />
        {t((texts) => texts.appMenu.openInNewWindow)}
      </MenuItem>
      <MenuItem onSelect={() => showSessionFolder(sessionId)}>
        <FolderOpen />
        Finderで表示
      </MenuItem>
      <MenuItem onSelect={() => copySessionPath(sessionId)}>
        <Copy />
        パスをコピー
      </MenuItem>
      <Separator />
      <MenuItem variant="destructive" onSelect={() => deleteWithToast(sessionId)}>
        <Trash2 />
        削除
      </MenuItem>
    </>
  );
}
