import type { StoredAttachment } from './attachments.ts';
import type { AuthRequest, CredentialInputMode, CredentialLabels } from './auth-requests.ts';
import type { ErrorCode } from './errors.ts';
import type { FileResult } from './file-results.ts';
import type { ToolDisplayMeta } from './tool-display.ts';

/** "status" and "warning" exist in pages only. */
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

/** One entry of a conversation. */
export interface Message extends MessageContent {
  role: MessageRole;
  timestamp: number;
  statusType?: 'compacting' | 'compaction_complete';
  infoLevel?: 'info' | 'warning' | 'error' | 'success';
  isStreaming?: boolean;
  /** Shown by the page, not yet confirmed by the main process. */
  isPending?: boolean;
}

/** A message as one line of the session file. */
export interface StoredMessage extends MessageContent {
  type: MessageRole;
  timestamp?: number;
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
  /** What the model says the call is for. */
  toolIntent?: string;
  /** The model's own short label for the call. */
  toolDisplayName?: string;
  toolDisplayMeta?: ToolDisplayMeta;
  /** The tool call, a sub-agent's, inside which this happened. */
  parentToolUseId?: string;
  taskId?: string;
  shellId?: string;
  elapsedSeconds?: number;
  /** Where the runtime keeps what a command or sub-agent in the background puts out. */
  outputFile?: string;
  isBackground?: boolean;
  isError?: boolean;

  attachments?: StoredAttachment[];
  badges?: ContentBadge[];
  /** What the user reads in place of a content that the application itself has sent to the agent. */
  notice?: string;

  /** Text between the tool calls of a turn, not its answer. */
  isIntermediate?: boolean;
  /** Text that was still coming in when the file was written. The whole text has the same id. */
  isPartial?: boolean;
  turnId?: string;

  errorCode?: ErrorCode | 'response_too_large';
  errorTitle?: string;
  errorDetails?: string[];
  errorOriginal?: string;
  errorCanRetry?: boolean;

  /** Sent with the highest thinking level for this one message. */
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
   * Set until the agent begins to answer the message. When the application ends before that, it sends the message after
   * its next start.
   */
  isQueued?: boolean;
  /** The instance of the application that sends the queued message. Others may have the session open too. */
  queuedBy?: string;
  /** The agent has not seen the message and will not answer it. The next message brings it along. */
  isUnseen?: boolean;
}

/** An inline chip in a user message. */
export interface ContentBadge {
  type: 'source' | 'skill' | 'file' | 'folder' | 'context' | 'command';
  label: string;
  rawText: string;
  /** A data URL, a web address, or "emoji:" and an emoji. */
  iconDataUrl?: string;
  filePath?: string;
  /** Where the chip stands in the message text, in UTF-16 code units; `end` is the first one after it. */
  start: number;
  end: number;
  /** The label of a hidden context block. */
  collapsedLabel?: string;
}
