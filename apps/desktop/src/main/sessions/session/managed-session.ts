import type { Message, SessionHeader, SessionPersistentFields, Workspace } from '@zorva-agent/core';
import type { AgentBackend } from '@zorva-agent/shared/agent';
import { createLogger } from '@zorva-agent/shared/utils';
import type { EventContent, SessionEvent } from '../../../shared/session-events.ts';
import type { OutgoingMessage, RunningTurn } from './running-turn.ts';

const log = createLogger('session');

/** Brings a session's events to the windows that show its workspace. */
export type SendToWorkspace = (workspaceId: string, event: SessionEvent) => void;

type StoredFields = Omit<SessionPersistentFields, 'lastUsedAt' | 'pendingPlanExecution'>;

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

  /** A turn changes the session only as long as it stands here. */
  turn: RunningTurn | null;
  /** The text that streams in, until it is complete. Windows have the message, and get `unsent` in a moment. */
  streamed?: { message: Message; unsent: string };
  /** What waits for the running turn to end, in order. */
  messageQueue: OutgoingMessage[];
  /** Resolves when the last message that was sent is on the disk, or the disk has refused it. */
  sentTextStored?: Promise<void>;
  /** What was sent and is not on the disk yet. */
  unstoredTexts: string[];
  /** The next message tells the agent that its last answer was cut short. */
  wasInterrupted?: boolean;
  /** The user has accepted a plan since the application started, and it waits for the compaction. */
  hasAcceptedPlan?: boolean;

  /** "mini" for a quick edit of a configuration file. Lives as long as the application. */
  systemPromptPreset?: string;
  /** Its folder is gone. Late writers check this, so they do not create the folder again. */
  isDeleted?: boolean;

  /**
   * Sends an event to the windows, with the message that it has added or changed. Does nothing once the session is
   * deleted, because the windows would show it again.
   */
  tell(event: EventContent, entry?: Message): void;
}

/**
 * A stored session, made just now or long ago. Its conversation is read when it is needed. The stored record itself becomes
 * the session. So a new field needs no line here, and a start with ten thousand sessions copies nothing.
 */
export function createManagedSession(
  workspace: Workspace,
  stored: SessionPersistentFields & Summary,
  sendToWorkspace: SendToWorkspace,
): ManagedSession {
  const session: ManagedSession = Object.assign(stored, {
    workspace,
    lastMessageAt: stored.lastMessageAt ?? stored.lastUsedAt ?? stored.createdAt,
    permissionMode: stored.permissionMode ?? 'safe', // so that the page shows the mode in which the agent runs
    agent: null,
    messages: [],
    messagesLoaded: false,
    turn: null,
    messageQueue: [],
    unstoredTexts: [],
    tell: (event: EventContent, entry?: Message) => {
      if (session.isDeleted) return;
      const shown = entry && { entry, timestamp: entry.timestamp };
      sendToWorkspace(workspace.id, { ...event, ...shown, sessionId: session.id });
    },
  });
  return session;
}

/** The next message gets a new agent, which goes on with the conversation. */
export function dropAgent(session: ManagedSession): void {
  const { agent } = session;
  session.agent = null;
  try {
    agent?.dispose();
  } catch (error) {
    log.error(`Failed to end the agent of session ${session.id}:`, error);
  }
}
