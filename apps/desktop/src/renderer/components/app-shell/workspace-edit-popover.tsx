import { useAtomValue } from 'jotai';
import type { ComponentProps } from 'react';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { getEditConfig, type EditConfig, type EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { EditPopover } from '@/components/chat/edit-popover/edit-popover.tsx';

interface WorkspaceEditPopoverProps extends Omit<ComponentProps<typeof EditPopover>, keyof EditConfig> {
  editKey: EditContextKey;
  /** Added to the usual instructions for the agent. */
  instructions?: string;
}

/** A small chat in which an agent edits a part of the current workspace. */
export function WorkspaceEditPopover({ editKey, instructions, ...props }: WorkspaceEditPopoverProps) {
  const workspace = useAtomValue(activeWorkspaceAtom);
  if (!workspace) return null;
  const { context, ...config } = getEditConfig(editKey, workspace.rootPath);
  const told = instructions ? { ...context, context: (context.context ?? '') + instructions } : context;
  return <EditPopover key={editKey} {...config} context={told} {...props} />;
}
