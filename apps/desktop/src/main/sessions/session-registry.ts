import type { EventContent, SessionEvent } from '../../shared/session-events.ts';
import type { ManagedSession } from './managed-session.ts';

/** Brings a session's events to the windows that show its workspace. */
export type SendToWorkspace = (workspaceId: string, event: SessionEvent) => void;

/** Text that streams in is sent this often, however many pieces it comes in. */
export const DELTA_BATCH_INTERVAL_MS = 50;

interface PendingDelta {
  delta: string;
  turnId?: string;
  timer: NodeJS.Timeout;
}

interface RegistryObserver {
  onAdded(session: ManagedSession): void;
  onRemoved(sessionId: string): void;
}

/** Every session of every workspace, and the one way by which windows hear of them. */
export class SessionRegistry {
  readonly #sessions = new Map<string, ManagedSession>();
  readonly #pendingDeltas = new Map<string, PendingDelta>();
  readonly #observers = new Set<RegistryObserver>();
  readonly #sendToWorkspace: SendToWorkspace;
  #lastTimestamp = 0;

  constructor(sendToWorkspace: SendToWorkspace) {
    this.#sendToWorkspace = sendToWorkspace;
  }

  get(sessionId: string): ManagedSession | undefined {
    return this.#sessions.get(sessionId);
  }

  /** Fails when there is no such session. */
  require(sessionId: string): ManagedSession {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new Error(`Session ${sessionId} not found`);
    return session;
  }

  all(): ManagedSession[] {
    return [...this.#sessions.values()];
  }

  add(session: ManagedSession): void {
    this.#sessions.set(session.id, session);
    for (const observer of this.#observers) observer.onAdded(session);
  }

  /** For a session that is being deleted. It is not saved any more, and text on its way to the windows is dropped. */
  remove(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (session) session.isDeleted = true;
    this.#takeDelta(sessionId);
    this.#sessions.delete(sessionId);
    for (const observer of this.#observers) observer.onRemoved(sessionId);
  }

  /** Answers the function that ends it. */
  observe(observer: RegistryObserver): () => void {
    this.#observers.add(observer);
    return () => void this.#observers.delete(observer);
  }

  /** Times of messages: no two are the same, also when the clock steps back. */
  monotonic(): number {
    this.#lastTimestamp = Math.max(Date.now(), this.#lastTimestamp + 1);
    return this.#lastTimestamp;
  }

  sendEvent({ id, workspace }: ManagedSession, event: EventContent): void {
    this.#sendToWorkspace(workspace.id, { ...event, sessionId: id });
  }

  queueDelta(session: ManagedSession, delta: string, turnId?: string): void {
    const pending = this.#pendingDeltas.get(session.id);
    if (pending) {
      pending.delta += delta;
      pending.turnId = turnId ?? pending.turnId;
    } else {
      const timer = setTimeout(() => this.flushDelta(session), DELTA_BATCH_INTERVAL_MS);
      this.#pendingDeltas.set(session.id, { delta, turnId, timer });
    }
  }

  /** To be called before anything that must come after the text. */
  flushDelta(session: ManagedSession): void {
    const pending = this.#takeDelta(session.id);
    if (!pending?.delta) return;
    const { delta, turnId } = pending;
    session.streamed = { text: (session.streamed?.text ?? '') + delta, turnId };
    this.sendEvent(session, { type: 'text_delta', delta, turnId });
  }

  /** Drops the text on its way to the windows. */
  dispose(): void {
    for (const sessionId of this.#pendingDeltas.keys()) this.#takeDelta(sessionId);
  }

  #takeDelta(sessionId: string): PendingDelta | undefined {
    const pending = this.#pendingDeltas.get(sessionId);
    clearTimeout(pending?.timer);
    this.#pendingDeltas.delete(sessionId);
    return pending;
  }
}
