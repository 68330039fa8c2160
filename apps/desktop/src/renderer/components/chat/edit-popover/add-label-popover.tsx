import { useAtomValue } from 'jotai';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { raiseWindowEvent } from '@/lib/window-events.ts';
import { getEditConfig } from './edit-contexts.ts';
import { EditPopover } from './edit-popover.tsx';

/**
 * A popover in which the user asks an agent to create a label. The last row of the "#" menu opens it. `request` is the
 * initial text of the popover, or null while the popover is closed.
 */
export function AddLabelPopover({ request, onClose }: { request: string | null; onClose(): void }) {
  const workspace = useAtomValue(activeWorkspaceAtom);
  if (!workspace) return null;

  function close() {
    onClose();
    requestAnimationFrame(() => raiseWindowEvent('zorva:focus-input', undefined));
  }

  return (
    <EditPopover
      {...getEditConfig('add-label', workspace.rootPath)}
      trigger={<span aria-hidden className="block size-0" />}
      open={request !== null}
      onOpenChange={(isOpen) => !isOpen && close()}
      defaultValue={request ?? undefined}
      side="top"
      align="start"
    />
  );
}
