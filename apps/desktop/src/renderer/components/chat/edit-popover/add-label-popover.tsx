import { useAtomValue } from 'jotai';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { raiseWindowEvent } from '@/lib/window-events.ts';
import { getEditConfig } from './edit-contexts.ts';
import { EditPopover } from './edit-popover.tsx';

/**
 * A popover for creating a label, which the last row of the "#" menu opens. While the popover is closed, `request` is
 * null.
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
