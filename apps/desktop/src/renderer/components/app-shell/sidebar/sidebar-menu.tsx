/*
 * Gives sidebar rows their context menu and carries out the chosen entry. `SidebarMenu` picks the
 * entries by the type of the row's config. Entries for adding or editing go to `onEdit`, which
 * waits until the menu has closed and then opens the shared popover at the row. Deleting a label
 * or a view goes straight to the app bridge instead, and afterwards the window leaves the deleted
 * list if it was showing it.
 */
import type { SourceType } from '@zorva-agent/core';
import { getDescendantIds } from '@zorva-agent/shared/labels';
import { AppWindow, ExternalLink, Plus, Settings2, Trash2, type LucideIcon } from 'lucide-react';
import { useRef, type ReactElement } from 'react';
import { sessionFilterAtom, shownSessionIdAtom } from '@/atoms/navigation.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { labelsAtom, viewsAtom } from '@/atoms/workspace-data.ts';
import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { ContextMenuProvider, useMenuComponents } from '@/components/ui/menu-context.tsx';
import { ContextMenu, ContextMenuTrigger, StyledContextMenuContent } from '@/components/ui/styled-context-menu.tsx';
import { useAfterClose } from '@/hooks/use-after-close.ts';
import { useHasDocs } from '@/hooks/use-services.ts';
import { t } from '@/i18n/index.ts';
import { openDocs } from '@/lib/doc-links.ts';
import { reportFailure } from '@/lib/failure.ts';
import { navigate, openInNewWindow, routes } from '@/lib/navigate.ts';
import type { SessionFilter } from '../../../../shared/navigation.ts';
import { addSourceKey, SOURCE_TYPE_LOOKS } from '../source-types.ts';
import { openSidebarEdit } from './sidebar-edit-popover.tsx';

/**
 * The optional ids tell a single row from the heading of its section: `{ type: 'labels' }` belongs
 * to the heading, while a `labelId` adds the entry that deletes this label.
 */
export type SidebarContextMenuConfig =
  | { type: 'newSession' | 'status' | 'skills' }
  | { type: 'labels'; labelId?: string }
  | { type: 'views'; viewId?: string }
  | { type: 'sources'; sourceType?: SourceType };

export function SidebarContextMenu({ config, children }: { config: SidebarContextMenuConfig; children: ReactElement }) {
  // Holds the row's own element, because `asChild` makes the trigger render as its child. The
  // popover takes its position from this element and focuses it on closing.
  const rowRef = useRef<HTMLElement>(null);
  const { afterClose, onCloseAutoFocus } = useAfterClose();
  // Runs after the menu has closed, so that the menu and the popover do not compete for the focus.
  // If the row has been removed by then, the ref is null and nothing opens.
  const edit = (key: EditContextKey, labelId?: string) =>
    afterClose(() => rowRef.current && openSidebarEdit({ key, labelId, row: rowRef.current }));
  return (
    <ContextMenu modal>
      <ContextMenuTrigger asChild ref={rowRef}>
        {children}
      </ContextMenuTrigger>
      <StyledContextMenuContent onCloseAutoFocus={onCloseAutoFocus}>
        <ContextMenuProvider>
          <SidebarMenu config={config} onEdit={edit} />
        </ContextMenuProvider>
      </StyledContextMenuContent>
    </ContextMenu>
  );
}

interface SidebarMenuProps {
  config: SidebarContextMenuConfig;
  onEdit: (key: EditContextKey, labelId?: string) => void;
}

function SidebarMenu({ config, onEdit }: SidebarMenuProps) {
  const { MenuItem, Separator } = useMenuComponents();
  const hasDocs = useHasDocs();
  const entry = (Icon: LucideIcon, text: string, onClick: () => void) => (
    <MenuItem onClick={onClick}>
      <Icon />
      {text}
    </MenuItem>
  );
  switch (config.type) {
    case 'newSession':
      return entry(
        AppWindow,
        t((texts) => texts.appMenu.openInNewWindow),
        () => openInNewWindow(routes.action.newSession()),
      );
    case 'status':
      return entry(Settings2, 'ステータスを設定', () => onEdit('edit-statuses'));
    case 'skills':
      return entry(Plus, 'スキルを追加', () => onEdit('add-skill'));
    case 'labels': {
      const { labelId } = config;
      return (
        <>
          {entry(Plus, 'ラベルを追加', () => onEdit('add-label', labelId))}
          {entry(Settings2, 'ラベルを編集', () => onEdit('edit-labels', labelId))}
          {labelId && <Separator />}
          {labelId && entry(Trash2, 'ラベルを削除', () => void deleteLabel(labelId))}
        </>
      );
    }
    case 'views': {
      const { viewId } = config;
      return (
        <>
          {entry(Settings2, 'ビューを編集', () => onEdit('edit-views'))}
          {viewId && <Separator />}
          {viewId && entry(Trash2, 'ビューを削除', () => void deleteView(viewId))}
        </>
      );
    }
    case 'sources': {
      const { sourceType } = config;
      // For `api` the entry reads `APIについて詳しく見る` and opens the page `sources-api`. The heading has
      // no type, so it uses the general word and the page `sources`.
      const subject = sourceType ? SOURCE_TYPE_LOOKS[sourceType].name : 'ソース';
      return (
        <>
          {entry(Plus, 'ソースを追加', () => onEdit(addSourceKey(sourceType)))}
          {hasDocs && <Separator />}
          {hasDocs &&
            entry(ExternalLink, `${subject}について詳しく見る`, () =>
              openDocs(sourceType ? `sources-${sourceType}` : 'sources'),
            )}
        </>
      );
    }
  }
}

async function deleteLabel(labelId: string): Promise<void> {
  const workspaceId = store.get(windowWorkspaceIdAtom);
  if (!workspaceId) return;
  // Collected before the deletion, because the label and those below it may be missing from
  // `labelsAtom` afterwards. A window that shows a label below the deleted one has to leave its
  // list too.
  const deletedIds = [labelId, ...getDescendantIds(store.get(labelsAtom), labelId)];
  try {
    await window.appBridge.deleteLabel(workspaceId, labelId);
    // Only reached if the deletion succeeded, so after a failure the window stays on its list.
    leaveList((filter) => filter.kind === 'label' && deletedIds.includes(filter.labelId));
  } catch (error) {
    reportFailure('ラベルの削除に失敗しました', error);
  }
}

async function deleteView(viewId: string): Promise<void> {
  const workspaceId = store.get(windowWorkspaceIdAtom);
  if (!workspaceId) return;
  // The bridge takes a whole list of views, so deleting one means saving all the others. The list
  // is read at the click, to start from the current views.
  const kept = store.get(viewsAtom).filter(({ id }) => id !== viewId);
  try {
    await window.appBridge.saveViews(workspaceId, kept);
    leaveList((filter) => filter.kind === 'view' && filter.viewId === viewId);
  } catch (error) {
    reportFailure('ビューの削除に失敗しました', error);
  }
}

/**
 * If the window shows the sessions of a deleted label or view, switches to the list of all sessions. The chat stays
 * open.
 */
function leaveList(isDeleted: (filter: SessionFilter) => boolean): void {
  if (isDeleted(store.get(sessionFilterAtom))) {
    // `?? undefined` turns a null id into a missing argument.
    navigate(routes.view.allSessions(store.get(shownSessionIdAtom) ?? undefined));
  }
}
