import type { Message, SessionHeader } from '@zorva-agent/core';

/**
 * A session as the pages hold it: what its file says about it, and what is going on. In a list, `messages` is empty;
 * opening the session brings them.
 */
export interface Session extends Partial<PageHeader> {
  id: string;
  workspaceId: string;
  workspaceName: string;
  lastMessageAt: number;
  messages: Message[];
  isProcessing: boolean;
  sessionFolderPath?: string;
  /** The agent for whose run the session was created. */
  agentSlug?: string;

  // Only pages set the rest, from session events.
  currentStatus?: { message: string; statusType?: string };
  /** A share or a new title is on its way. */
  isAsyncOperationOngoing?: boolean;
  isRegeneratingTitle?: boolean;
}

/** What pages are told of a session's file. */
export type PageHeader = Omit<
  SessionHeader,
  'workspaceRootPath' | 'sdkSessionId' | 'lastUsedAt' | 'connectionLocked' | 'pendingPlanExecution'
>;

/** Id of one of the workspace's session statuses. */
export type SessionStatus = string;

/** What is absent comes from the workspace's defaults. */
export interface CreateSessionOptions extends Pick<Session, Chosen> {
  /** An absolute path, "user_default" for the workspace's own, or "none". */
  workingDirectory?: string;
  /** "mini" gives a small agent, and a session that is done after its turn; anything else the full prompt. */
  systemPromptPreset?: string;
}

type Chosen =
  | 'name'
  | 'permissionMode'
  | 'model'
  | 'llmConnection'
  | 'hidden'
  | 'sessionStatus'
  | 'labels'
  | 'isFlagged'
  | 'enabledSourceSlugs'
  | 'agentSlug';
