import type { LabelConfig } from '@zorva-agent/core';
import type { Ref } from 'react';
import type {
  FileAttachment,
  LoadedSkill,
  LoadedSource,
  PermissionMode,
  ThinkingLevel,
} from '../../../shared/types.ts';
import type { RichTextInputHandle } from './rich-text-input.tsx';

export interface ContextStatus {
  isCompacting?: boolean;
  inputTokens?: number;
  contextWindow?: number;
}

/** The result of a callback. Only false or a rejection means that the callback has failed. */
export type Outcome = void | boolean | Promise<void | boolean>;

/** The properties of the composer. If a callback is missing, its control is hidden or does nothing. */
export interface FreeFormInputProps {
  sessionId?: string;
  /** The draft whose text and attachments are shown. By default, this is the session's draft. */
  draftId?: string;
  workspaceId?: string;
  inputRef?: Ref<RichTextInputHandle | null>;
  /** If this is a list, its texts are shown one after the other, in random order. */
  placeholder?: string | readonly string[];
  /** Set in a popover. Hides the badges and the model picker, and hides the text field while a turn is running. */
  compactMode?: boolean;
  unstyled?: boolean;
  disabled?: boolean;
  disableSend?: boolean;
  isProcessing?: boolean;
  isEmptySession?: boolean;
  contextStatus?: ContextStatus;

  /** If sending fails, the text and the attachments return to the composer. */
  onSubmit(message: string, attachments?: FileAttachment[], skillSlugs?: string[]): Outcome;
  onStop?(silent?: boolean): void;

  currentModel?: string;
  onModelChange?(model: string, connection?: string): void;
  currentConnection?: string;
  connectionUnavailable?: boolean;
  onConnectionChange?(connectionSlug: string): void;
  thinkingLevel?: ThinkingLevel;
  onThinkingLevelChange?(level: ThinkingLevel): void;
  ultrathinkEnabled?: boolean;
  onUltrathinkChange?(enabled: boolean): void;
  permissionMode?: PermissionMode;
  /** Shift+Tab switches between these modes. */
  enabledModes?: readonly PermissionMode[];
  onPermissionModeChange?(mode: PermissionMode): void;

  skills?: readonly LoadedSkill[];
  sources?: readonly LoadedSource[];
  enabledSourceSlugs?: readonly string[];
  onSourcesChange?(slugs: string[]): Outcome;
  workingDirectory?: string;
  sessionFolderPath?: string;
  onWorkingDirectoryChange?(path: string): void;

  labels?: readonly LabelConfig[];
  sessionLabels?: readonly string[];
  onLabelAdd?(labelId: string): void;
  /** Called when the user wants to create a label. `request` is the beginning of the message to the agent. */
  onLabelCreate?(request: string): void;
  currentSessionStatus?: string;
}
