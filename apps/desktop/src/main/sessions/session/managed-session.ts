import type { Message, SessionHeader, SessionPersistentFields, Workspace } from '@zorva-agent/core';
import type { AgentBackend } from '@zorva-agent/shared/agent';
import { createLogger } from '@zorva-agent/shared/utils';
import { type EventContent, nextStatus, type SessionEvent } from '../../../shared/session-events.ts';
import type { TurnStatus } from '../../../shared/session.ts';
import type { OutgoingMessage, RunningTurn } from './running-turn.ts';

const log = createLogger('session');

/** Sends a session's events to the windows that show its workspace. */
export type SendToWorkspace = (workspaceId: string, event: SessionEvent) => void;

type StoredFields = Omit<SessionPersistentFields, 'lastUsedAt' | 'pendingPlanExecution'>;

/** Fields of the file's header that the session list shows. */
type Summary = Partial<
  Pick<SessionHeader, 'preview' | 'messageCount' | 'lastMessageRole' | 'lastFinalMessageId' | 'tokenUsage'>
>;

/** A session in memory: the fields of its file, and the state of its running turn. */
export interface ManagedSession extends StoredFields, Summary {
  workspace: Workspace;
  lastMessageAt: number;
  /** Created for the first message. */
  agent: AgentBackend | null;
  /**
   * An agent that was created while the user types the first message, so that its runtime can start. The message gets
   * this agent if a new one would still have the same description.
   */
  spareAgent?: { agent: AgentBackend; description: string };
  /** Empty until `ensureMessagesLoaded` has read the file. */
  messages: Message[];
  messagesLoaded: boolean;

  /** The running turn. Events of any other turn are ignored. */
  turn: RunningTurn | null;
  /** The status that the windows show while the turn is running. */
  currentStatus?: TurnStatus;
  /** The text that the agent is writing. Windows already have `message`, and receive `unsent` within 50 ms. */
  streamed?: { message: Message; unsent: string };
  /** Messages that wait for the running turn to end, in order. */
  messageQueue: OutgoingMessage[];
  /** Resolves when the latest user message has been saved, or saving it has failed. */
  sentTextStored?: Promise<void>;
  /** User messages that are not saved yet. */
  unstoredTexts: string[];
  /** The last answer was cut short. The next message tells the agent so. */
  wasInterrupted?: boolean;
  /** The user accepted a plan after the application started, and the plan waits for a compaction. */
  hasAcceptedPlan?: boolean;

  /** "mini" for a quick edit of a configuration file. Not stored. */
  systemPromptPreset?: string;
  /** The session's folder is deleted. Code that still runs for the session checks this before it writes. */
  isDeleted?: boolean;

  /**
   * Sends an event to the windows, with the message that was added or changed. Does nothing after the session is
   * deleted, because the event would make the windows show the session again.
   */
  tell(event: EventContent, entry?: Message): void;
}

/**
 * Turns a stored record into a session. The record itself is extended, not copied, so that a start with ten thousand
 * sessions stays fast. The messages are read later, when they are needed.
 */
export function createManagedSession(
  workspace: Workspace,
  stored: SessionPersistentFields & Summary,
  sendToWorkspace: SendToWorkspace,
): ManagedSession {
  const session: ManagedSession = Object.assign(stored, {
    workspace,
    lastMessageAt: stored.lastMessageAt ?? stored.lastUsedAt ?? stored.createdAt,
    permissionMode: stored.permissionMode ?? 'safe', // the mode in which the agent runs when none is stored
    agent: null,
    messages: [],
    messagesLoaded: false,
    turn: null,
    messageQueue: [],
    unstoredTexts: [],
    tell: (event: EventContent, entry?: Message) => {
      if (session.isDeleted) return;
      session.currentStatus = nextStatus(session.currentStatus, event);
      const shown = entry && { entry, timestamp: entry.timestamp };
      sendToWorkspace(workspace.id, { ...event, ...shown, sessionId: session.id });
    },
  });
  return session;
}

/** Ends the agent. The next message gets a new one, which continues the conversation. */
export function dropAgent(session: ManagedSession): void {
  const { agent } = session;
  session.agent = null;
  endSpareAgent(session);
  dispose(session, agent);
}

export function endSpareAgent(session: ManagedSession): void {
  const { spareAgent } = session;
  session.spareAgent = undefined;
  dispose(session, spareAgent?.agent);
}

function dispose({ id }: ManagedSession, agent: AgentBackend | null | undefined): void {
  try {
    agent?.dispose();
  } catch (error) {
    log.error(`Failed to end the agent of session ${id}:`, error);
  }
}
