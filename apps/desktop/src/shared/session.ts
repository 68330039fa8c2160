import type { Message, SessionHeader } from '@zorva-agent/core';

/**
 * A session as the pages receive it: the header of its file, and its current state. In the session list, `messages` is
 * empty. The page loads the messages when it opens the session.
 */
export interface Session extends Partial<PageHeader> {
  id: string;
  workspaceId: string;
  workspaceName: string;
  lastMessageAt: number;
  messages: Message[];
  isProcessing: boolean;
  sessionFolderPath?: string;
  /** The slug of the agent for which the session was created. */
  agentSlug?: string;
  currentStatus?: TurnStatus;

  // The following fields are never sent. The page sets them when session events arrive.
  /** True while the session is being shared or gets a new title. */
  isAsyncOperationOngoing?: boolean;
  isRegeneratingTitle?: boolean;
}

/** What a running turn reports about itself, such as that it waits for the provider. */
export interface TurnStatus {
  message: string;
  statusType?: 'compacting' | 'waiting';
}

/** The fields of a session file's header that the pages receive. */
export type PageHeader = Omit<
  SessionHeader,
  'workspaceRootPath' | 'sdkSessionId' | 'lastUsedAt' | 'connectionLocked' | 'pendingPlanExecution'
>;

/** The id of a session status, which the workspace defines. */
export type SessionStatus = string;

/** If an option is absent, the workspace's default is used. */
export interface CreateSessionOptions extends Pick<Session, Chosen> {
  /** An absolute path, "user_default" for the workspace's own folder, or "none". */
  workingDirectory?: string;
  /**
   * If this is "mini", the session has a small agent and ends after one turn. With any other value, the agent gets the
   * full system prompt.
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
