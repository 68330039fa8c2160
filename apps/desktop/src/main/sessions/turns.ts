import type { AbortReason, Message, StoredAttachment } from '@zorva-agent/core';
import { isRuntimeCommand, type SentAttachment } from '@zorva-agent/shared/agent';
import { forgetSentDraft } from '@zorva-agent/shared/config';
import { createLogger } from '@zorva-agent/shared/utils';
import type { SendMessageOptions } from '../../shared/session-commands.ts';
import { keepStreamedText } from './agent-events.ts';
import { answerMessage, dropAgent, type Outcome, type TurnAgents } from './answering.ts';
import { findMessage } from './answer-messages.ts';
import { watchBackground } from './background-calls.ts';
import { ensureMessagesLoaded } from './loading.ts';
import type { ManagedSession, OutgoingMessage, Turn } from './managed-session.ts';
import { createMessage } from './messages.ts';
import { flushSession, persistSession } from './persistence.ts';
import { getLastAnswer, isSessionBeingViewed, markSessionRead } from './read-state.ts';
import { RunningTurn } from './running-turn.ts';
import { changeSession, changeStored } from './session-changes.ts';
import type { SessionRegistry } from './session-registry.ts';
import { finishOpenTools } from './tool-events.ts';
import { takeWaitingPlan } from './waiting-plan.ts';

// A session is idle, or a turn brings one message to the agent and the answer back. It has one turn at a time, and is
// idle again only when the agent has finished with it.
//
//                         | idle          | being prepared  | agent works         | ending
// a message comes         | a turn begins | it waits        | it waits, turn ends | it waits
// the user stops          |               | no agent begins | turn ends           | nothing waits any more
// a plan, a sign-in       |               |                 | turn ends           |
// the agent has finished  |               |                 | next message        | next message
// it fails                |               | next message    | next message        | next message
// 5 seconds pass          |               |                 |                     | next message, with a new agent

/** Keeps the screen awake as long as sessions work. */
export interface PowerManager {
  onSessionStarted(): void;
  onSessionStopped(): void;
}

const log = createLogger('session');

export class SessionTurns {
  readonly #registry: SessionRegistry;
  readonly #agents: TurnAgents;
  readonly #power?: PowerManager;

  constructor(registry: SessionRegistry, agents: TurnAgents, power?: PowerManager) {
    this.#registry = registry;
    this.#agents = agents;
    this.#power = power;
  }

  /** Resolves when the agent has answered, or at once when the message has to wait. Fails when it was not taken. */
  async sendMessage(
    sessionId: string,
    text: string,
    attachments?: SentAttachment[],
    storedAttachments?: StoredAttachment[],
    options: SendMessageOptions = {},
  ): Promise<void> {
    const session = this.#registry.require(sessionId);
    await ensureMessagesLoaded(session);
    return this.#take(session, { text, attachments, storedAttachments, options });
  }

  /** Without a wait until the turn has begun: another message would begin one too. */
  async #take(session: ManagedSession, sent: Omit<OutgoingMessage, 'messageId'>): Promise<void> {
    const { text, storedAttachments, options = {} } = sent;
    const mustWait = session.turn !== null || session.messageQueue.length > 0;
    const message = createMessage(this.#registry, {
      role: 'user',
      content: text,
      attachments: storedAttachments,
      badges: options.badges,
      ultrathink: options.ultrathinkEnabled || undefined,
      isQueued: true,
    });
    session.messages.push(message);
    session.lastMessageRole = 'user';
    persistSession(session);
    // At once: when the application is killed, the text has to be somewhere.
    void flushSession(session).then(() => forgetDraft(session, text));
    const { optimisticMessageId } = options;
    const status = mustWait ? 'queued' : 'accepted';
    this.#registry.sendEvent(session, { type: 'user_message', message, status, optimisticMessageId });
    const outgoing = { messageId: message.id, ...sent };
    if (!mustWait) return this.#run(session, outgoing);
    session.messageQueue.push(outgoing);
    const turn = getRunningTurn(session);
    if (turn?.isAgentWorking) {
      session.wasInterrupted = true;
      turn.end('redirect');
    }
    this.processNextQueuedMessage(session);
  }

  /** The user wants no answer, and what waits is not sent any more. A silent stop leaves no trace in the conversation. */
  cancelProcessing(sessionId: string, isSilent = false): void {
    const session = this.#registry.get(sessionId);
    const turn = session && getRunningTurn(session);
    if (!turn) return;
    this.#dropQueue(session);
    if (turn.stopRequested) return;
    holdBack(session, turn.outgoing);
    turn.stopRequested = true;
    session.wasInterrupted = true;
    this.#registry.flushDelta(session);
    const message = isSilent
      ? undefined
      : createMessage(this.#registry, { role: 'info', content: 'Response interrupted' });
    if (message) session.messages.push(message);
    this.#registry.sendEvent(session, { type: 'interrupted', message });
    persistSession(session);
    turn.end('user_stop');
  }

  /** For an agent that can only go on when the user has done something. */
  endTurn(session: ManagedSession, turn: Turn, reason: AbortReason): void {
    const running = getRunningTurn(session);
    if (running === turn && running.isAgentWorking) running.end(reason);
  }

  /** Goes on with what waits, unless a turn is running. Also for what has waited since the application ended. */
  processNextQueuedMessage(session: ManagedSession): void {
    const outgoing = session.turn ? undefined : session.messageQueue.shift();
    if (!outgoing) return;
    const message = findMessage(session, outgoing);
    if (message) {
      const { optimisticMessageId } = outgoing.options ?? {};
      this.#registry.sendEvent(session, { type: 'user_message', message, status: 'processing', optimisticMessageId });
    }
    void this.#run(session, outgoing);
  }

  #dropQueue(session: ManagedSession): void {
    for (const outgoing of session.messageQueue.splice(0)) {
      const message = holdBack(session, outgoing);
      // Or windows would show it as waiting.
      if (message) this.#registry.sendEvent(session, { type: 'user_message', message, status: 'accepted' });
    }
  }

  async #run(session: ManagedSession, outgoing: OutgoingMessage): Promise<void> {
    const turn = new RunningTurn(session, outgoing);
    session.turn = turn;
    session.lastMessageAt = Date.now();
    this.#power?.onSessionStarted();
    const outcome = await Promise.race([answerMessage(this.#registry, this.#agents, turn), turn.overdue]);
    turn.dispose();
    this.#power?.onSessionStopped();
    if (!turn.isCurrent) return; // the session was deleted, or the application ends
    this.#onProcessingStopped(turn, outcome);
  }

  #onProcessingStopped(turn: RunningTurn, reason: Outcome | 'timeout'): void {
    const { session, outgoing } = turn;
    log.info(`Turn of session ${session.id} ended: ${reason}`);
    if (reason === 'timeout') dropAgent(session);
    holdBack(session, outgoing);
    keepStreamedText(this.#registry, session);
    finishOpenTools(this.#registry, session);
    session.turn = null;
    watchBackground(this.#registry, session);
    persistSession(session);
    if (reason === 'complete') this.#noteAnswer(session);
    const plan = takeWaitingPlan(session, outgoing);
    if (session.messageQueue.length > 0) {
      this.processNextQueuedMessage(session);
    } else if (turn.retryText && !turn.stopRequested) {
      void this.#take(session, { text: turn.retryText });
    } else if (plan && reason === 'complete') {
      void this.#take(session, plan);
    } else {
      const { tokenUsage, hasUnread } = session;
      this.#registry.sendEvent(session, { type: 'complete', tokenUsage, hasUnread });
    }
  }

  #noteAnswer(session: ManagedSession): void {
    if (getLastAnswer(session.messages)) {
      if (isSessionBeingViewed(session)) void markSessionRead(session);
      else if (!session.hasUnread) void changeStored(session, { hasUnread: true });
    }
    // A quick edit is done with its first answer, and leaves the list of open sessions.
    if (session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
      void changeSession(this.#registry, session, { type: 'session_status_changed', sessionStatus: 'done' });
    }
  }
}

function getRunningTurn({ turn }: ManagedSession): RunningTurn | null {
  return turn instanceof RunningTurn ? turn : null;
}

/** The message is not sent any more. Unless the agent has it, it goes along with the next one. */
function holdBack(session: ManagedSession, outgoing: OutgoingMessage): Message | undefined {
  const message = findMessage(session, outgoing);
  if (!message?.isQueued) return undefined;
  return Object.assign(message, { isQueued: undefined, isUnseen: !isRuntimeCommand(message.content) || undefined });
}

/** What was sent must not come back as unsent, also when its window closes at once. */
function forgetDraft({ id }: ManagedSession, text: string): void {
  try {
    forgetSentDraft(id, text);
  } catch (error) {
    log.warn(`The draft of session ${id} stays, though it was sent:`, error);
  }
}
