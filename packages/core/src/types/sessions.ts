import type { StoredMessage } from './messages.ts';
import type { PermissionMode } from './permissions.ts';
import type { ThinkingLevel } from './thinking.ts';

/** What a session keeps about itself between two starts. */
export interface SessionPersistentFields {
  id: string;
  workspaceRootPath: string;
  /** The agent runtime's own id of the conversation, by which it resumes it. */
  sdkSessionId?: string;
  createdAt: number;
  lastUsedAt?: number;
  lastMessageAt?: number;
  name?: string;
  isFlagged?: boolean;
  sessionStatus?: string;
  /** Each a label id, or a label id and a value joined by "::". */
  labels?: string[];
  /** Kept out of the session list. */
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
  /** Set once the user has ordered the parent's sub-sessions. */
  siblingOrder?: number;
  /** The rudozivori agent for whose run the session was created. */
  agentSlug?: string;
}

/** An accepted plan that runs once the conversation has been compacted. */
export interface PendingPlanExecution {
  planPath: string;
  awaitingCompaction: boolean;
}

/** A session as storage takes it and gives it back. */
export interface StoredSession extends SessionPersistentFields {
  messages: StoredMessage[];
  tokenUsage?: TokenUsage;
}

/** The first line of a session file. It tells the session list all it needs, without the messages. */
export interface SessionHeader extends SessionPersistentFields {
  lastUsedAt: number;
  messageCount: number;
  lastMessageRole?: LastMessageRole;
  /** The start of the first user message. */
  preview?: string;
  tokenUsage?: TokenUsage;
  /** The last assistant message that is an answer. */
  lastFinalMessageId?: string;
}

export type LastMessageRole = 'user' | 'assistant' | 'plan' | 'tool' | 'error';

/** An entry of a workspace's session list, made from the header. */
export interface SessionMetadata extends Omit<
  SessionHeader,
  'messageCount' | 'enabledSourceSlugs' | 'pendingPlanExecution'
> {
  /** Always one of the workspace's statuses. */
  sessionStatus: string;
  messageCount?: number;
  planCount?: number;
}

/** A sub-session, its parent and the parent's other sub-sessions. */
export interface SessionFamily {
  parent: SessionMetadata;
  siblings: SessionMetadata[];
  self: SessionMetadata;
}

export interface TokenUsage {
  /** Of the latest model call, cache included: the size of the context, not a sum. */
  inputTokens: number;
  /** Over all turns, as is the cost. */
  outputTokens: number;
  totalTokens: number;
  contextTokens: number;
  costUsd: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  /** What the model can hold. */
  contextWindow?: number;
}
