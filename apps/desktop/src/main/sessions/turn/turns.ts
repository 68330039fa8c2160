import type { Message, StoredAttachment } from '@zorva-agent/core';
import { isRuntimeCommand, type SentAttachment } from '@zorva-agent/shared/agent';
import { getInstanceId } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { interruptAnswer, keepStreamedText, noteOvertaken } from '../conversation/agent-events.ts';
import { watchBackground } from '../conversation/background-calls.ts';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import { finishOpenTools } from '../conversation/tool-events.ts';
import { getLastAnswer, isSessionBeingViewed, markSessionRead } from '../list/read-state.ts';
import { findMessage } from '../session/answer-messages.ts';
import { dropAgent, type ManagedSession } from '../session/managed-session.ts';
import { createMessage, isWaitingHere } from '../session/messages.ts';
import { RunningTurn, type MessageOptions, type OutgoingMessage } from '../session/running-turn.ts';
import { drafts } from '../storage/drafts.ts';
import { flushSession, persistSession, untilSaved } from '../storage/persistence.ts';
import { changeSession, changeStored } from '../storage/session-changes.ts';
import { answerMessage, type Outcome, type TurnAgents } from './answering.ts';
import { takeWaitingPlan } from './waiting-plan.ts';

// A turn sends one user message to the agent and receives the answer. A session has at most one turn at a time. The
// table shows what happens in each state. "Next message" means that the next waiting message is sent.
//
//                       | no turn       | being prepared       | agent works              | told to end
// user sends a message  | a turn begins | message waits        | message waits, turn ends | message waits
// user stops the turn   |               | agent does not start | turn ends                | queue is emptied
// agent needs the user  |               |                      | turn ends                |
// agent has finished    |               |                      | next message             | next message
// turn fails            |               | next message         | next message             | next message
// 5 seconds have passed |               |                      |                          | next message, new agent

/** Keeps the screen awake while turns are running. */
export interface PowerManager {
  onSessionStarted(): void;
  onSessionStopped(): void;
}

const log = createLogger('session');

export class SessionTurns {
  readonly #agents: TurnAgents;
  readonly #power?: PowerManager;

  constructor(agents: TurnAgents, power?: PowerManager) {
    this.#agents = agents;
    this.#power = power;
  }

  /**
   * Resolves when the agent has answered, or at once if the message has to wait for another turn. Rejects if the
   * message could not be added to the conversation.
   */
  async sendMessage(
    session: ManagedSession,
    text: string,
    attachments?: SentAttachment[],
    storedAttachments?: StoredAttachment[],
    options: MessageOptions = {},
  ): Promise<void> {
    await ensureMessagesLoaded(session);
    return this.#take(session, { text, attachments, storedAttachments, options });
  }

  /**
   * Adds the message to the conversation, and begins its turn if none is running. There is no `await` in between,
   * because a second turn could otherwise begin at the same time.
   */
  async #take(session: ManagedSession, sent: Omit<OutgoingMessage, 'messageId'>): Promise<void> {
    const { text, storedAttachments, options = {} } = sent;
    const mustWait = session.turn !== null || session.messageQueue.length > 0;
    const fields = {
      role: 'user',
      content: text,
      attachments: storedAttachments,
      badges: options.badges,
      notice: options.notice,
      ultrathink: options.ultrathinkEnabled || undefined,
      isQueued: true,
      queuedBy: getInstanceId(),
    } as const;
    const message = createMessage(fields, session.messages.at(-1));
    session.messages.push(message);
    session.lastMessageRole = 'user';
    persistSession(session);
    session.sentTextStored = storeSentText(session, sent);
    const { optimisticMessageId } = options;
    const status = mustWait ? 'queued' : 'accepted';
    session.tell({ type: 'user_message', message, status, optimisticMessageId });
    const outgoing = { messageId: message.id, ...sent };
    if (!mustWait) return this.#run(session, outgoing);
    session.messageQueue.push(outgoing);
    if (session.turn?.isAgentWorking) {
      session.wasInterrupted = true;
      session.turn.isOvertaken = true;
      session.turn.end('redirect');
    }
    this.processNextQueuedMessage(session);
  }

  /** Stops the running turn and drops waiting messages. If `isSilent`, the conversation gets no notice of it. */
  cancelProcessing(session: ManagedSession, isSilent = false): void {
    const { turn } = session;
    if (!turn) return;
    this.#dropQueue(session);
    if (turn.stopRequested) return;
    session.messages.filter(isWaitingHere).forEach(holdBack);
    turn.stopRequested = true;
    session.wasInterrupted = true;
    interruptAnswer(session, isSilent);
    persistSession(session);
    turn.end('user_stop');
  }

  /** Sends the next waiting message, unless a turn is running. */
  processNextQueuedMessage(session: ManagedSession): void {
    const outgoing = session.turn ? undefined : session.messageQueue.shift();
    if (!outgoing) return;
    const message = findMessage(session, outgoing);
    if (message) {
      const { optimisticMessageId } = outgoing.options ?? {};
      session.tell({ type: 'user_message', message, status: 'processing', optimisticMessageId });
    }
    void this.#run(session, outgoing);
  }

  #dropQueue(session: ManagedSession): void {
    for (const outgoing of session.messageQueue.splice(0)) {
      const message = findMessage(session, outgoing);
      if (!message) continue;
      holdBack(message);
      // Without this event, windows would still show the message as waiting.
      session.tell({ type: 'user_message', message, status: 'accepted' });
    }
  }

  async #run(session: ManagedSession, outgoing: OutgoingMessage): Promise<void> {
    const turn = new RunningTurn(session.id, outgoing);
    session.turn = turn;
    session.lastMessageAt = Date.now();
    this.#power?.onSessionStarted();
    const outcome = await Promise.race([answerMessage(this.#agents, session, turn), turn.overdue]);
    turn.dispose();
    this.#power?.onSessionStopped();
    if (session.turn !== turn) return; // The session was deleted, or the application is ending.
    this.#onProcessingStopped(session, turn, outcome);
  }

  #onProcessingStopped(session: ManagedSession, turn: RunningTurn, reason: Outcome | 'timeout'): void {
    const { outgoing } = turn;
    log.info(`Turn of session ${session.id} ended: ${reason}`);
    if (reason === 'timeout') dropAgent(session);
    const message = findMessage(session, outgoing);
    if (message) message.isBeingAnswered = undefined;
    // If the next message has overtaken this one, the agent adds this one to it. Until then, this one stays marked as
    // waiting, so that it is sent after a restart.
    if (message && (!turn.isOvertaken || reason === 'timeout')) holdBack(message);
    keepStreamedText(session);
    finishOpenTools(session);
    if (turn.isOvertaken) noteOvertaken(session);
    session.turn = null;
    watchBackground(session);
    persistSession(session);
    if (reason === 'complete') this.#noteAnswer(session);
    const plan = takeWaitingPlan(session, outgoing);
    if (session.messageQueue.length > 0) {
      this.processNextQueuedMessage(session);
    } else if (turn.retryText && !turn.stopRequested) {
      const notice = 'ソースを有効にしたので、メッセージをもう一度送りました。';
      void this.#take(session, { text: turn.retryText, options: { notice } });
    } else if (plan && reason === 'complete') {
      void this.#take(session, plan);
    } else {
      const { tokenUsage, hasUnread } = session;
      session.tell({ type: 'complete', tokenUsage, hasUnread });
    }
  }

  #noteAnswer(session: ManagedSession): void {
    if (getLastAnswer(session.messages)) {
      if (isSessionBeingViewed(session)) void markSessionRead(session);
      else if (!session.hasUnread) void changeStored(session, { hasUnread: true });
    }
    // A quick edit is finished with its first answer, so it leaves the list of open sessions.
    if (session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
      void changeSession(session, { type: 'session_status_changed', sessionStatus: 'done' });
    }
  }
}

/** Marks a message that will not be sent any more. If the agent never received it, the next message quotes it. */
function holdBack(message: Message): void {
  if (!message.isQueued) return;
  message.isUnseen = !isRuntimeCommand(message.content) || undefined;
  message.isQueued = message.queuedBy = undefined;
}

/** Saves a sent message at once, and only then deletes its draft, so that a crash cannot lose the text. */
async function storeSentText(
  session: ManagedSession,
  { text, attachments = [] }: Pick<OutgoingMessage, 'text' | 'attachments'>,
): Promise<void> {
  session.unstoredTexts.push(text);
  const forget = () => {
    session.unstoredTexts.splice(session.unstoredTexts.indexOf(text), 1);
    forgetDraft(session, text, attachments);
  };
  try {
    await flushSession(session);
    forget();
  } catch {
    void untilSaved(session).then(forget);
  }
}

/** Deletes the draft of a sent message. The page does this too for the text, but its window may be closed before that. */
function forgetDraft({ id }: ManagedSession, text: string, attachments: SentAttachment[]): void {
  try {
    drafts.forgetSent(
      id,
      text,
      attachments.flatMap((attachment) => attachment.id ?? []),
    );
  } catch (error) {
    log.warn(`The draft of session ${id} stays, though it was sent:`, error);
  }
}
