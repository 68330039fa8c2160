import type { Message, SessionHeader, SessionPersistentFields, StoredAttachment, Workspace } from '@zorva-agent/core';
import type { AgentBackend, SentAttachment } from '@zorva-agent/shared/agent';
import type { SendMessageOptions } from '../../shared/session-commands.ts';

type StoredFields = Omit<SessionPersistentFields, 'workspaceRootPath' | 'lastUsedAt' | 'pendingPlanExecution'>;

/** From the file's header, for the list. The last message's role and the last answer's id are kept up to date. */
type Summary = Partial<
  Pick<SessionHeader, 'preview' | 'messageCount' | 'lastMessageRole' | 'lastFinalMessageId' | 'tokenUsage'>
>;

/** A session while the application runs, whether or not a window shows it: what its file says, and what is going on. */
export interface ManagedSession extends StoredFields, Summary {
  workspace: Workspace;
  lastMessageAt: number;
  /** Made for the first message. */
  agent: AgentBackend | null;
  /** Empty until `ensureMessagesLoaded` has read them. */
  messages: Message[];
  messagesLoaded: boolean;

  /** The running turn. A turn that is not this one any more changes nothing. */
  turn: Turn | null;
  /** What windows have been sent of a text that is not whole yet. */
  streamed?: { text: string; turnId?: string };
  /** What waits for the running turn to end, in order. */
  messageQueue: OutgoingMessage[];
  /** The next message tells the agent that its last answer was cut short. */
  wasInterrupted?: boolean;
  /** The user has accepted a plan since the application started, and it waits for the compaction. */
  hasAcceptedPlan?: boolean;

  /** "mini" for a quick edit of a configuration file. Lives as long as the application. */
  systemPromptPreset?: string;
  /** Its folder is gone: what ends late must not bring it back. */
  isDeleted?: boolean;
}

/** One message on its way to the agent, until the agent's answer has ended. */
export interface Turn {
  readonly outgoing: OutgoingMessage;
  /** The user wants it to end: what is still being prepared must not start. */
  stopRequested: boolean;
  /** It was told to end, for whatever reason. */
  readonly isEnding?: boolean;
  /** The second attempt after the credentials were refreshed. There is no third. */
  readonly authRetryAttempted: boolean;
}

/** A user message that is in the conversation already, with what the agent gets besides. */
export interface OutgoingMessage {
  messageId: string;
  text: string;
  /** With the files' content. */
  attachments?: SentAttachment[];
  /** Their copies in the session's folder. */
  storedAttachments?: StoredAttachment[];
  options?: SendMessageOptions;
  /** The application ended before an answer began. The runtime may have the message already. */
  isSentAgain?: boolean;
}

/** A stored session, made just now or long ago. Its conversation is read when it is needed. */
export function createManagedSession(workspace: Workspace, fields: SessionPersistentFields & Summary): ManagedSession {
  // Field by field: spreading them takes ten times as long and three times the memory, which ten thousand sessions feel.
  return {
    id: fields.id,
    sdkSessionId: fields.sdkSessionId,
    sdkCwd: fields.sdkCwd,
    createdAt: fields.createdAt,
    lastMessageAt: fields.lastMessageAt ?? fields.lastUsedAt ?? fields.createdAt,
    name: fields.name,
    isFlagged: fields.isFlagged,
    sessionStatus: fields.sessionStatus,
    labels: fields.labels,
    hidden: fields.hidden,
    lastReadMessageId: fields.lastReadMessageId,
    hasUnread: fields.hasUnread,
    enabledSourceSlugs: fields.enabledSourceSlugs,
    permissionMode: fields.permissionMode ?? 'safe', // so that the page shows the mode in which the agent runs
    workingDirectory: fields.workingDirectory,
    model: fields.model,
    llmConnection: fields.llmConnection,
    connectionLocked: fields.connectionLocked,
    thinkingLevel: fields.thinkingLevel,
    sharedUrl: fields.sharedUrl,
    sharedId: fields.sharedId,
    isArchived: fields.isArchived,
    archivedAt: fields.archivedAt,
    parentSessionId: fields.parentSessionId,
    siblingOrder: fields.siblingOrder,
    agentSlug: fields.agentSlug,
    preview: fields.preview,
    messageCount: fields.messageCount,
    lastMessageRole: fields.lastMessageRole,
    lastFinalMessageId: fields.lastFinalMessageId,
    tokenUsage: fields.tokenUsage,
    workspace,
    agent: null,
    messages: [],
    messagesLoaded: false,
    turn: null,
    messageQueue: [],
  } satisfies ManagedSession & Record<keyof (StoredFields & Summary), unknown>;
}
