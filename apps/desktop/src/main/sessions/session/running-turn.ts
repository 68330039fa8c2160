import type { AbortReason, StoredAttachment } from '@zorva-agent/core';
import type { AgentBackend, SentAttachment } from '@zorva-agent/shared/agent';
import { perf, type PerfSpan } from '@zorva-agent/shared/utils';
import type { SendMessageOptions } from '../../../shared/session-commands.ts';

export interface MessageOptions extends SendMessageOptions {
  /** If the application has written the message itself, the conversation shows this text instead. */
  notice?: string;
}

/** A user message of the conversation, with everything that is sent to the agent with it. */
export interface OutgoingMessage {
  messageId: string;
  text: string;
  /** The attachments for the agent, with the contents of the files. */
  attachments?: SentAttachment[];
  /** The attachments for the conversation, with the paths of the copies in the session's folder. */
  storedAttachments?: StoredAttachment[];
  options?: MessageOptions;
  /** The application ended before the answer began, so the message is sent again. The runtime may already have it. */
  isSentAgain?: boolean;
}

/** How long a turn may continue after it was told to end. */
const END_LIMIT_MS = 5000;

/** The processing of one user message, until the agent's answer has ended. */
export class RunningTurn {
  readonly outgoing: OutgoingMessage;
  readonly span: PerfSpan;
  /** The user has stopped the turn. If the agent has not started yet, it must not start. */
  stopRequested = false;
  /** The message was sent a second time with refreshed credentials. There is no third attempt. */
  authRetryAttempted = false;
  /** The agent that answers. Null while the turn is being prepared. */
  agent: AgentBackend | null = null;
  /** The user has sent the next message during the answer, which has ended it. */
  isOvertaken = false;
  /** The text to send after this turn, because a source was activated and the message must be sent again. */
  retryText?: string;
  /** Resolves if the turn is still running 5 seconds after it was told to end. */
  readonly overdue: Promise<'timeout'>;
  #limit?: NodeJS.Timeout;
  #giveUp = () => {};

  constructor(sessionId: string, outgoing: OutgoingMessage) {
    this.outgoing = outgoing;
    this.span = perf.span('session.sendMessage', { sessionId });
    this.overdue = new Promise((resolve) => {
      this.#giveUp = () => resolve('timeout');
    });
  }

  /** Whether the agent is answering, so that a new message may interrupt it. */
  get isAgentWorking(): boolean {
    return this.agent !== null && !this.isEnding;
  }

  /** Whether the turn was told to end, for any reason. */
  get isEnding(): boolean {
    return this.#limit !== undefined;
  }

  /** Ends the turn. With a `reason`, the agent is stopped. Without one, the agent has already finished. */
  end(reason?: AbortReason): void {
    if (this.isEnding) return;
    this.#limit = setTimeout(this.#giveUp, END_LIMIT_MS);
    if (reason) this.agent?.forceAbort(reason);
  }

  /** Stops the agent, because it needs a decision or a sign-in from the user. */
  pause(reason: AbortReason): void {
    if (this.isAgentWorking) this.end(reason);
  }

  dispose(): void {
    clearTimeout(this.#limit);
    this.span.end();
  }
}
