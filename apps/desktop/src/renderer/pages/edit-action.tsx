import { type EditContextKey, getEditConfig } from '@/components/chat/edit-popover/edit-contexts.ts';
import { EditButton, EditPopover } from '@/components/chat/edit-popover/edit-popover.tsx';

interface EditActionProps {
  editKey: EditContextKey;
  location: string;
  /** If set, the agent works in a new session, which the window opens. By default, it works inside the popover. */
  opensSession?: boolean;
  /** If set, that session uses the workspace's default model. By default, it uses the small agent for edits. */
  usesDefaultModel?: boolean;
  onClose?: () => void;
}

/** A button for changing the file that a section shows. The person describes the change, and an agent makes it. */
export function EditAction({ editKey, location, opensSession, usesDefaultModel, onClose }: EditActionProps) {
  return (
    <EditPopover
      trigger={<EditButton />}
      {...getEditConfig(editKey, location)}
      {...(opensSession && { inlineExecution: false })}
      {...(usesDefaultModel && { model: undefined, systemPromptPreset: undefined })}
      onOpenChange={(isOpen) => isOpen || onClose?.()}
    />
  );
}
