import type { StoredMessage } from './messages.ts';
import type { PermissionMode } from './permissions.ts';
import type { ThinkingLevel } from './thinking.ts';

/** The stored properties of a session, without its messages. */
export interface SessionPersistentFields {
  id: string;
  workspaceRootPath: string;
  /** The agent runtime's own id for the conversation. The runtime needs it to resume the conversation. */
  sdkSessionId?: string;
  createdAt: number;
  lastUsedAt?: number;
  lastMessageAt?: number;
  name?: string;
  isFlagged?: boolean;
  sessionStatus?: string;
  /** Each entry is the id of a label, such as "bug", or an id with a value, such as "priority::3". */
  labels?: string[];
  /** Hides the session from the session list. */
  hidden?: boolean;
  lastReadMessageId?: string;
  hasUnread?: boolean;
  enabledSourceSlugs?: string[];
  permissionMode?: PermissionMode;
  workingDirectory?: string;
  model?: string;
  llmConnection?: string;
  connectionLocked?: boolean;
  thinkingLevel?: ThinkingLevel;
  sharedUrl?: string;
  sharedId?: string;
  pendingPlanExecution?: PendingPlanExecution;
  isArchived?: boolean;
  archivedAt?: number;
  parentSessionId?: string;
  /** The position among the parent's sub-sessions. Absent until the user has reordered them. */
  siblingOrder?: number;
  /** The slug of the workspace's agent for which the application started the session. Absent for all other sessions. */
  agentSlug?: string;
}

/** A plan that the user has accepted. The agent carries it out as soon as the conversation has been compacted. */
export interface PendingPlanExecution {
  planPath: string;
  awaitingCompaction: boolean;
}

/** A session as it is saved and loaded. */
export interface StoredSession extends SessionPersistentFields {
  messages: StoredMessage[];
  tokenUsage?: TokenUsage;
}

/** The first line of a session file. The session list needs only this line, and does not read the messages. */
export interface SessionHeader extends SessionPersistentFields {
  lastUsedAt: number;
  messageCount: number;
  lastMessageRole?: LastMessageRole;
  /** The start of the first user message. */
  preview?: string;
  tokenUsage?: TokenUsage;
  /** The id of the last answer. Texts between the tool calls of a turn are not answers. */
  lastFinalMessageId?: string;
}

type LastMessageRole = 'user' | 'assistant' | 'plan' | 'tool' | 'error';

/** An entry of a workspace's session list. It is made from the header of the session's file. */
export interface SessionMetadata extends Omit<
  SessionHeader,
  'messageCount' | 'enabledSourceSlugs' | 'pendingPlanExecution'
> {
  /** Always one of the workspace's statuses. */
  sessionStatus: string;
  messageCount?: number;
  planCount?: number;
  /** The id in the session's file. It differs from `id` if the session's folder was copied or renamed. */
  storedId?: string;
}

/** A sub-session, its parent and the parent's other sub-sessions. */
export interface SessionFamily {
  parent: SessionMetadata;
  siblings: SessionMetadata[];
  self: SessionMetadata;
}

export interface TokenUsage {
  /**
   * The input of the latest model call, including the cache. This is the size of the context, not a sum of all calls.
   */
  inputTokens: number;
  /** The sum of all turns. The same is true of `costUsd`. */
  outputTokens: number;
  totalTokens: number;
  contextTokens: number;
  costUsd: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  /** The number of tokens that fit into the model's context. */
  contextWindow?: number;
}
