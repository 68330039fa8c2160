import { type EditContextKey, getEditConfig } from '@/components/chat/edit-popover/edit-contexts.ts';
import { EditButton, EditPopover } from '@/components/chat/edit-popover/edit-popover.tsx';

interface EditActionProps {
  editKey: EditContextKey;
  location: string;
  /** The agent works in a new session, not in the popover. */
  opensSession?: boolean;
  onClose?: () => void;
}

/** Has an agent change the file behind a section. */
export function EditAction({ editKey, location, opensSession, onClose }: EditActionProps) {
  return (
    <EditPopover
      trigger={<EditButton />}
      {...getEditConfig(editKey, location)}
      {...(opensSession && { inlineExecution: false })}
      onOpenChange={(isOpen) => isOpen || onClose?.()}
    />
  );
}
