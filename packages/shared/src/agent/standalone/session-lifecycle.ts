/*
 * Holds the state of one conversation in memory: its activity, its completed turns and whether
 * content has arrived. The caller reports the events of a turn. Most of them go through `#change`,
 * which replaces the state, logs the event and hands a copy to the listener, while an activity
 * time alone is updated without a notification. The abort reason is kept beside the state, so
 * setting it reaches the debug output but not the listener.
 */
import type { AbortReason } from '@zorva-agent/core';

export interface SessionLifecycleState {
  sessionId: string;
  isActive: boolean;
  /** The number of completed turns. */
  messageCount: number;
  startedAt: number;
  lastActivityAt: number;
  /**
   * Not cleared when a turn ends. Only `reset` makes it false again.
   */
  hasReceivedContent: boolean;
}

export interface SessionLifecycleConfig {
  sessionId: string;
  onStateChange?: (state: SessionLifecycleState) => void;
  onDebug?: (message: string) => void;
}

export function createSessionLifecycleManager(config: SessionLifecycleConfig): SessionLifecycleManager {
  return new SessionLifecycleManager(config);
}

/**
 * Tracks the progress of a conversation and the reason why its turn was stopped. For programs without a session
 * manager.
 */
export class SessionLifecycleManager {
  readonly #config: SessionLifecycleConfig;
  #state: SessionLifecycleState;
  #abortReason: AbortReason | null = null;

  constructor(config: SessionLifecycleConfig) {
    this.#config = config;
    this.#state = freshState(config.sessionId);
  }

  getState(): SessionLifecycleState {
    // A shallow copy is enough, because all fields are plain values.
    return { ...this.#state };
  }

  getSessionId(): string {
    return this.#state.sessionId;
  }

  isFirstMessage(): boolean {
    return this.#state.messageCount === 0;
  }

  /**
   * Does not notify the listener, which sees the new time with the next change.
   */
  recordMessageStart(): void {
    this.#state.lastActivityAt = Date.now();
    this.#debug('Message started');
  }

  recordMessageComplete(): void {
    this.#change('Message completed', { messageCount: this.#state.messageCount + 1, lastActivityAt: Date.now() });
  }

  recordContentReceived(): void {
    // Comes before the check, so that later content also counts as activity.
    this.#state.lastActivityAt = Date.now();
    if (!this.#state.hasReceivedContent) this.#change('First content received', { hasReceivedContent: true });
  }

  /** Returns the previous reason. */
  setAbortReason(reason: AbortReason | null): AbortReason | null {
    const previous = this.#abortReason;
    this.#abortReason = reason;
    if (reason !== previous) this.#debug(`Abort reason: ${reason ?? 'none'}`);
    return previous;
  }

  /**
   * Reads and clears in one step: the setter stores null and returns the old reason, so a second
   * call returns null.
   */
  consumeAbortReason(): AbortReason | null {
    return this.setAbortReason(null);
  }

  getAbortReason(): AbortReason | null {
    return this.#abortReason;
  }

  wasUserAbort(): boolean {
    return this.#abortReason === 'user_stop';
  }

  /**
   * Returns true if the first turn was stopped before any content arrived, because there is then nothing to continue.
   */
  shouldClearSessionOnAbort(): boolean {
    return this.isFirstMessage() && !this.#state.hasReceivedContent;
  }

  /**
   * Keeps the counts and times. A new message does not make the conversation active again, only
   * `reset` does.
   */
  deactivate(): void {
    this.#abortReason = null;
    this.#change('Deactivated', { isActive: false });
  }

  reset(): void {
    this.#abortReason = null;
    this.#change('Reset', freshState(this.#state.sessionId));
  }

  #change(what: string, fields: Partial<SessionLifecycleState>): void {
    // The state is replaced before the listener runs, so a listener that calls the manager reads
    // the new values.
    this.#state = { ...this.#state, ...fields };
    this.#debug(what);
    this.#config.onStateChange?.(this.getState());
  }

  #debug(message: string): void {
    this.#config.onDebug?.(`[SessionLifecycle] ${message}`);
  }
}

function freshState(sessionId: string): SessionLifecycleState {
  const now = Date.now();
  return { sessionId, isActive: true, messageCount: 0, startedAt: now, lastActivityAt: now, hasReceivedContent: false };
}
