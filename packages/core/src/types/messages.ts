import type { StoredAttachment } from './attachments.ts';
import type { AuthRequest, CredentialInputMode, CredentialLabels } from './auth-requests.ts';
import type { ErrorCode } from './errors.ts';
import type { FileResult } from './file-results.ts';
import type { ToolDisplayMeta } from './tool-display.ts';

/** Messages with the roles "status" and "warning" are created by the pages and are never stored. */
export type MessageRole =
  | 'user'
  | 'assistant'
  | 'tool'
  | 'error'
  | 'info'
  | 'warning'
  | 'plan'
  | 'auth-request'
  | 'status';

/** The notice after an answer that was interrupted. */
export const INTERRUPTION = 'Response interrupted';

/** One entry of a conversation. */
export interface Message extends MessageContent {
  role: MessageRole;
  timestamp: number;
  statusType?: 'compacting' | 'compaction_complete';
  infoLevel?: 'info' | 'warning' | 'error' | 'success';
  isStreaming?: boolean;
  /** The page already shows the message, but the main process has not confirmed it yet. */
  isPending?: boolean;
  /** Distinguishes the model's reasoning from its comments. Both have `isIntermediate`, so neither is stored. */
  isReasoning?: boolean;
}

/** A message as one line of the session file. */
export interface StoredMessage extends MessageContent {
  type: MessageRole;
  timestamp?: number;
  statusType?: 'compaction_complete';
}

interface MessageContent {
  id: string;
  content: string;

  toolName?: string;
  toolUseId?: string;
  toolInput?: Record<string, unknown>;
  toolResult?: string;
  fileResult?: FileResult;
  toolStatus?: 'pending' | 'executing' | 'completed' | 'backgrounded' | 'error';
  /** Milliseconds. */
  toolDuration?: number;
  /** The purpose of the call, as the model describes it. */
  toolIntent?: string;
  /** The model's own short label for the call. */
  toolDisplayName?: string;
  toolDisplayMeta?: ToolDisplayMeta;
  /** For a message from a sub-agent, the `toolUseId` of the call that started the sub-agent. */
  parentToolUseId?: string;
  taskId?: string;
  shellId?: string;
  elapsedSeconds?: number;
  /** The file to which the runtime writes the output of a command or sub-agent in the background. */
  outputFile?: string;
  isBackground?: boolean;
  isError?: boolean;

  attachments?: StoredAttachment[];
  badges?: ContentBadge[];
  /** Shown to the user instead of `content`, for a message that the application itself sent to the agent. */
  notice?: string;

  /** True for a text between the tool calls of a turn, which is not the answer. */
  isIntermediate?: boolean;
  /** True for a text that was saved before it was complete. The complete text is saved later, with the same id. */
  isPartial?: boolean;
  turnId?: string;

  errorCode?: ErrorCode | 'response_too_large';
  errorTitle?: string;
  errorDetails?: string[];
  errorOriginal?: string;
  errorCanRetry?: boolean;

  /** The model answers this one message with its highest thinking level. */
  ultrathink?: boolean;
  planPath?: string;

  authRequestId?: string;
  authRequestType?: AuthRequest['type'];
  authSourceSlug?: string;
  authSourceName?: string;
  authStatus?: 'pending' | 'completed' | 'cancelled' | 'failed';
  authCredentialMode?: CredentialInputMode;
  authHeaderName?: string;
  authHeaderNames?: string[];
  authLabels?: CredentialLabels;
  authDescription?: string;
  authHint?: string;
  authSourceUrl?: string;
  authPasswordRequired?: boolean;
  authError?: string;
  authEmail?: string;
  authWorkspace?: string;

  /**
   * Set until the agent begins to answer the message. If the application ends before that, it sends the message after
   * its next start.
   */
  isQueued?: boolean;
  /**
   * The id of the application instance that will send the queued message. Other instances that have the session open
   * must not send it.
   */
  queuedBy?: string;
  /** Set while the agent answers the message. If the application is killed meanwhile, it stays set. */
  isBeingAnswered?: boolean;
  /** The agent's own history lacks the message, or the result of the tool call. The user's next message quotes it. */
  isUnseen?: boolean;
}

/** A part of a user message that is shown as a chip, such as a mentioned file. */
export interface ContentBadge {
  type: 'source' | 'skill' | 'file' | 'folder' | 'context' | 'command';
  label: string;
  rawText: string;
  /** A data URL, a web address, or "emoji:" and an emoji. */
  iconDataUrl?: string;
  filePath?: string;
  /** The position of the chip in the message text, in UTF-16 code units. `end` is the position after the chip. */
  start: number;
  end: number;
  /**
   * Only for the type "context". This chip replaces a text that the application has added to the message for the agent.
   * The chip shows `collapsedLabel`, or `label` if there is none.
   */
  collapsedLabel?: string;
}
