import type { AbortReason } from '@zorva-agent/core';
import type { AgentBackend } from '@zorva-agent/shared/agent';
import { perf, type PerfSpan } from '@zorva-agent/shared/utils';
import type { ManagedSession, OutgoingMessage, Turn } from './managed-session.ts';

/** How long a turn may go on once it is to end. */
const END_LIMIT_MS = 5000;

/** A turn that ends when it is told to, whatever its agent does. */
export class RunningTurn implements Turn {
  readonly session: ManagedSession;
  readonly outgoing: OutgoingMessage;
  readonly span: PerfSpan;
  stopRequested = false;
  authRetryAttempted = false;
  /** Works on the message now. Null while the turn is being prepared. */
  agent: AgentBackend | null = null;
  /** What is to be sent in place of the message, once this turn has ended. */
  retryText?: string;
  /** Resolves when the turn has not ended in time. */
  readonly overdue: Promise<'timeout'>;
  #limit?: NodeJS.Timeout;
  #giveUp = () => {};

  constructor(session: ManagedSession, outgoing: OutgoingMessage) {
    this.session = session;
    this.outgoing = outgoing;
    this.span = perf.span('session.sendMessage', { sessionId: session.id });
    this.overdue = new Promise((resolve) => {
      this.#giveUp = () => resolve('timeout');
    });
  }

  /** False when the session was deleted, when the application ends, and when the turn was given up. */
  get isCurrent(): boolean {
    return this.session.turn === this;
  }

  /** Before that there is nothing to cut short, and the agent must see the message. */
  get isAgentWorking(): boolean {
    return this.agent !== null && !this.isEnding;
  }

  get isEnding(): boolean {
    return this.#limit !== undefined;
  }

  /** Tells the agent to stop. Without a reason, it has finished by itself. */
  end(reason?: AbortReason): void {
    if (this.isEnding) return;
    this.#limit = setTimeout(this.#giveUp, END_LIMIT_MS);
    if (reason) this.agent?.forceAbort(reason);
  }

  dispose(): void {
    clearTimeout(this.#limit);
    this.span.end();
  }
}
