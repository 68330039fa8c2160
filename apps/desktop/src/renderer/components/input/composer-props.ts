import type { Ref } from 'react';
import type { LabelConfig } from '@zorva-agent/core';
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

/** What a callback returns. Only false or a rejection means that it has failed. */
export type Outcome = void | boolean | Promise<void | boolean>;

/** A control whose callback is absent is not shown, or does nothing. */
export interface FreeFormInputProps {
  sessionId?: string;
  /** The draft whose text and attachments are shown. When absent, that of the session. */
  draftId?: string;
  workspaceId?: string;
  inputRef?: Ref<RichTextInputHandle | null>;
  /** The texts of a list are shown in turn, in a random order. */
  placeholder?: string | readonly string[];
  /** In a popover: no badges and no model, and no field while a turn runs. */
  compactMode?: boolean;
  unstyled?: boolean;
  disabled?: boolean;
  disableSend?: boolean;
  isProcessing?: boolean;
  isEmptySession?: boolean;
  contextStatus?: ContextStatus;

  /** When it fails, text and attachments come back into the composer. */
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
  /** The modes that Shift+Tab goes through. */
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
  /** The user wants a label that does not exist. `request` is the beginning of what to ask the agent. */
  onLabelCreate?(request: string): void;
  currentSessionStatus?: string;
}
