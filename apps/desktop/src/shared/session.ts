import type { Message, SessionHeader } from '@zorva-agent/core';

/**
 * A session in the pages: the header of its file, and its current state. In a list `messages` is empty. Opening the
 * session loads them.
 */
export interface Session extends Partial<PageHeader> {
  id: string;
  workspaceId: string;
  workspaceName: string;
  lastMessageAt: number;
  messages: Message[];
  isProcessing: boolean;
  sessionFolderPath?: string;
  /** The agent for which the session was created. */
  agentSlug?: string;

  // Only the pages set the following fields, from session events.
  currentStatus?: { message: string; statusType?: string };
  /** The session is being shared, or is getting a new title. */
  isAsyncOperationOngoing?: boolean;
  isRegeneratingTitle?: boolean;
}

/** The fields of a session file's header that pages receive. */
export type PageHeader = Omit<
  SessionHeader,
  'workspaceRootPath' | 'sdkSessionId' | 'lastUsedAt' | 'connectionLocked' | 'pendingPlanExecution'
>;

/** Id of one of the workspace's session statuses. */
export type SessionStatus = string;

/** Absent options come from the workspace's defaults. */
export interface CreateSessionOptions extends Pick<Session, Chosen> {
  /** An absolute path, "user_default" for the workspace's own folder, or "none". */
  workingDirectory?: string;
  /**
   * "mini" starts a small agent, and the session is done after one turn. Any other value gives the full system prompt.
   */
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
