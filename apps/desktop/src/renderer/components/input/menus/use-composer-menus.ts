/*
 * Joins the state of the composer to its three menus and gives them to one shared hook, which
 * finds the trigger and handles the keys. The file search feeds the mention menu in two ways: its
 * files become rows, while its search state and query callback are merged into the menu object.
 * Choices flow back through the props, the source selection or the session command.
 */
import { useAtomValue } from 'jotai';
import type { KeyboardEvent, RefObject } from 'react';
import { setSessionStatus } from '@/atoms/session-commands.ts';
import { windowWorkspaceSlugAtom } from '@/atoms/workspaces.ts';
import { useSessionStatuses } from '@/components/entities/session-statuses.tsx';
import type { FreeFormInputProps } from '../composer-props.ts';
import type { RichTextInputHandle } from '../rich-text-input.tsx';
import { useRecentFolders } from '../use-recent-folders.ts';
import type { SourceSelection } from '../use-source-selection.ts';
import { labelMenu } from './label-menu.tsx';
import { mentionMenu } from './mention-menu.tsx';
import { slashMenu } from './slash-menu.tsx';
import { useFileSearch } from './use-file-search.ts';
import { useInlineMenu } from './use-inline-menu.ts';

/**
 * The menus for "@", "/" and "#". The composer in a popover has no menus, because it has no session whose settings they
 * could change.
 */
export function useComposerMenus(
  field: RefObject<RichTextInputHandle | null>,
  selection: SourceSelection,
  props: FreeFormInputProps,
  onLateKey: (event: KeyboardEvent) => void,
  isComposing: boolean,
) {
  const { sessionId, skills = [], sources = [], permissionMode = 'ask', ultrathinkEnabled = false } = props;
  const workspaceSlug = useAtomValue(windowWorkspaceSlugAtom) ?? undefined;
  const statuses = useSessionStatuses();
  const folders = useRecentFolders(props.onWorkingDirectoryChange);
  const { files, ...search } = useFileSearch(props.workingDirectory);

  // Choosing a source also selects it for the composer. For the other types, this callback does
  // nothing.
  const mentions = mentionMenu({ skills, sources, files, workspaceSlug }, ({ type, id }) => {
    if (type === 'source') void selection.select([id]);
  });
  const commands = slashMenu({
    ...folders,
    activeCommands: ultrathinkEnabled ? [permissionMode, 'ultrathink'] : [permissionMode],
    // Ultrathink is a switch, so choosing it again turns it off. Any other id is passed on as the
    // new permission mode.
    onSelectCommand: (id) =>
      id === 'ultrathink' ? props.onUltrathinkChange?.(!ultrathinkEnabled) : props.onPermissionModeChange?.(id),
  });
  const labels = labelMenu({
    ...props,
    statuses,
    // Without a session there is nothing to set a status on, so the choice has no effect here.
    onStatusChange: (statusId) => sessionId && void setSessionStatus(sessionId, statusId),
  });
  // An open trigger remembers its menu by the index in this list, so the order must stay the same
  // between renders. An empty list means that no sign can open a menu.
  return useInlineMenu(
    field,
    props.compactMode ? [] : [commands, { ...mentions, ...search }, labels],
    onLateKey,
    isComposing,
  );
}
