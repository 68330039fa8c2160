import type { AbortReason, StoredAttachment } from '@zorva-agent/core';
import type { AgentBackend, SentAttachment } from '@zorva-agent/shared/agent';
import { perf, type PerfSpan } from '@zorva-agent/shared/utils';
import type { SendMessageOptions } from '../../../shared/session-commands.ts';

export interface MessageOptions extends SendMessageOptions {
  /** For a message that the user has not written: what the conversation shows in its place. */
  notice?: string;
}

/** A user message that is in the conversation already, with what the agent gets besides. */
export interface OutgoingMessage {
  messageId: string;
  text: string;
  /** With the files' content. */
  attachments?: SentAttachment[];
  /** Their copies in the session's folder. */
  storedAttachments?: StoredAttachment[];
  options?: MessageOptions;
  /** The application ended before an answer began. The runtime may have the message already. */
  isSentAgain?: boolean;
}

/** How long a turn may go on once it was told to end. */
const END_LIMIT_MS = 5000;

/** One message on its way to the agent, until the answer has ended. Once told to end it does, whatever the agent does. */
export class RunningTurn {
  readonly outgoing: OutgoingMessage;
  readonly span: PerfSpan;
  /** The user wants it to end: what is still being prepared must not start. */
  stopRequested = false;
  /** This is the second attempt, after the credentials were refreshed. There is no third. */
  authRetryAttempted = false;
  /** Works on the message now. Null while the turn is being prepared. */
  agent: AgentBackend | null = null;
  /** What is to be sent in place of the message, once this turn has ended. */
  retryText?: string;
  /** Resolves when the turn has not ended in time. */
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

  /** Before that there is nothing to cut short, and the agent must see the message. */
  get isAgentWorking(): boolean {
    return this.agent !== null && !this.isEnding;
  }

  /** It was told to end, for whatever reason. */
  get isEnding(): boolean {
    return this.#limit !== undefined;
  }

  /** Tells the agent to stop. Without a reason, it has finished by itself. */
  end(reason?: AbortReason): void {
    if (this.isEnding) return;
    this.#limit = setTimeout(this.#giveUp, END_LIMIT_MS);
    if (reason) this.agent?.forceAbort(reason);
  }

  /** The agent can only go on when the user has done something. */
  pause(reason: AbortReason): void {
    if (this.isAgentWorking) this.end(reason);
  }

  dispose(): void {
    clearTimeout(this.#limit);
    this.span.end();
  }
}
