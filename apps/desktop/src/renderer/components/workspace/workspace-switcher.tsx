/*
 * Shows the current workspace on a button whose menu lists the workspaces and ends with an item
 * for adding one. The list and the active workspace come from atoms, and the component itself only
 * keeps whether the menu and the creation screen are open. A row reports the user's choice through
 * `onSelect`, which leads to `select` and then to `selectWorkspace`. A newly created workspace
 * takes the same path after the list has been refreshed.
 */
import type { Workspace } from '@zorva-agent/core';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { Check, ChevronDown, ExternalLink, FolderPlus } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { lazy, Suspense, useState, type KeyboardEvent, type MouseEvent } from 'react';
import { toast } from 'sonner';
import { selectWorkspace } from '@/atoms/start-window.ts';
import { activeWorkspaceAtom, refreshWorkspaces, workspacesAtom } from '@/atoms/workspaces.ts';
import { WorkspaceIcon } from '@/components/entities/workspace-icon.tsx';
import { FadingText } from '@/components/ui/fading-text.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { useAfterClose } from '@/hooks/use-after-close.ts';
import { t } from '@/i18n/index.ts';

/**
 * `lazy` expects a module with a default export, so the named export is wrapped in one. The import
 * starts when the screen is first rendered, and `Suspense` shows nothing in its place until then.
 */
const WorkspaceCreationScreen = lazy(async () => ({
  default: (await import('./workspace-creation-screen.tsx')).WorkspaceCreationScreen,
}));

/**
 * Given to the icon if there is no active workspace or its name is empty.
 */
const NO_WORKSPACE = { id: '', name: 'W' };

/** Shows the current workspace. Its menu opens another workspace or adds one. */
export function WorkspaceSwitcher() {
  const workspaces = useAtomValue(workspacesAtom);
  const active = useAtomValue(activeWorkspaceAtom);
  // The open state is held here so that `select` can close the menu itself, even after an event
  // that `openWindow` has stopped.
  const [isOpen, setOpen] = useState(false);
  const [showCreationScreen, setShowCreationScreen] = useState(false);
  const { afterClose, onCloseAutoFocus } = useAfterClose();

  function select(workspace: Workspace, inNewWindow: boolean): void {
    setOpen(false);
    void selectWorkspace(workspace.id, inNewWindow);
  }

  // The screen closes first, so it does not stay open during the refresh. The selection waits for
  // the refresh, so that the list is reloaded before the window switches to the new workspace.
  async function handleWorkspaceCreated(workspace: Workspace): Promise<void> {
    setShowCreationScreen(false);
    toast.success(`ワークスペース「${workspace.name}」を作成しました`);
    await refreshWorkspaces();
    select(workspace, false);
  }

  // A row is marked as active by object identity. `activeWorkspaceAtom` must therefore yield the
  // same object that `workspacesAtom` contains, because an equal copy would leave the row
  // unmarked.
  return (
    <>
      <DropdownMenu open={isOpen} onOpenChange={setOpen}>
        <DropdownMenuTrigger className="focus-ring flex h-8 min-w-0 flex-1 items-center gap-2 rounded-[6px] pr-2 pl-[7px] text-left text-[13px] transition-colors select-none hover:bg-foreground/5 data-[state=open]:bg-foreground/5">
          <span className="sr-only">Select workspace: </span>
          <WorkspaceIcon
            workspace={active?.name ? active : NO_WORKSPACE}
            className="size-[16px] rounded-full text-[9px]"
          />
          <FadingText fadeWidth={36} className="min-w-0 flex-1">
            {active?.name || 'ワークスペースを選択'}
          </FadingText>
          <ChevronDown className="size-3 shrink-0 text-muted-foreground" />
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent
          align="start"
          sideOffset={4}
          className="max-w-[320px] min-w-[220px]"
          onCloseAutoFocus={onCloseAutoFocus}
        >
          {workspaces.map((workspace) => (
            <WorkspaceRow key={workspace.id} workspace={workspace} isActive={workspace === active} onSelect={select} />
          ))}
          <StyledDropdownMenuSeparator />
          <StyledDropdownMenuItem onClick={() => afterClose(() => setShowCreationScreen(true))}>
            <span className="flex w-[20px] justify-center">
              <FolderPlus className="size-3.5" />
            </span>
            ワークスペースを追加...
          </StyledDropdownMenuItem>
        </StyledDropdownMenuContent>
      </DropdownMenu>
      <Suspense>
        <AnimatePresence>
          {showCreationScreen && (
            <WorkspaceCreationScreen
              onWorkspaceCreated={handleWorkspaceCreated}
              onClose={() => setShowCreationScreen(false)}
            />
          )}
        </AnimatePresence>
      </Suspense>
    </>
  );
}

interface WorkspaceRowProps {
  workspace: Workspace;
  isActive: boolean;
  onSelect: (workspace: Workspace, inNewWindow: boolean) => void;
}

/** With Cmd or Ctrl, a click or Enter opens the workspace in a new window. */
function WorkspaceRow({ workspace, isActive, onSelect }: WorkspaceRowProps) {
  // Serves both the key handler of the row and the button inside it. Without `stopPropagation`, a
  // click on the button would bubble to the row's `onClick`, which would select the workspace
  // again, this time for the current window.
  const openWindow = (event: MouseEvent | KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onSelect(workspace, true);
  };
  // The active row has a check mark instead of the button, but Cmd or Ctrl still works on it. The
  // button is left out of the Tab order, since the keyboard has Cmd or Ctrl with Enter for the
  // same action.
  return (
    <StyledDropdownMenuItem
      aria-current={isActive || undefined}
      className={cn('group/workspace pr-2', isActive && 'bg-foreground/4')}
      onClick={(event) => onSelect(workspace, event.metaKey || event.ctrlKey)}
      onKeyDown={(event) => event.key === 'Enter' && (event.metaKey || event.ctrlKey) && openWindow(event)}
    >
      <WorkspaceIcon workspace={workspace} className="size-[20px] rounded-full" />
      <span className="min-w-0 flex-1 truncate">{workspace.name}</span>
      {isActive ? (
        <Check />
      ) : (
        <button
          type="button"
          tabIndex={-1}
          title={t((texts) => texts.appMenu.openInNewWindow)}
          className="-m-1 rounded-[4px] p-1 opacity-0 group-hover/workspace:opacity-100 hover:bg-foreground/8"
          onClick={openWindow}
        >
          <ExternalLink className="size-3.5" />
        </button>
      )}
    </StyledDropdownMenuItem>
  );
}
