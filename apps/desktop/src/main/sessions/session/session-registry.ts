import type { ManagedSession, SendToWorkspace } from './managed-session.ts';

interface RegistryObserver {
  onAdded(session: ManagedSession): void;
  onRemoved(sessionId: string): void;
}

/** The list of every session of every workspace. */
export class SessionRegistry {
  /** For an event that no session can tell itself: it is deleted, or there are several. */
  readonly sendToWorkspace: SendToWorkspace;
  readonly #sessions = new Map<string, ManagedSession>();
  readonly #observers = new Set<RegistryObserver>();

  constructor(sendToWorkspace: SendToWorkspace) {
    this.sendToWorkspace = sendToWorkspace;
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

  /** For a session that is being deleted. It is not saved any more, and windows hear nothing more from it. */
  remove(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (session) session.isDeleted = true;
    this.#sessions.delete(sessionId);
    for (const observer of this.#observers) observer.onRemoved(sessionId);
  }

  /** Returns the function that ends it. */
  observe(observer: RegistryObserver): () => void {
    this.#observers.add(observer);
    return () => void this.#observers.delete(observer);
  }
}
