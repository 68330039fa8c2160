import type { Workspace } from '@zorva-agent/core';
import type { ManagedSession, SendToWorkspace } from './managed-session.ts';

interface RegistryObserver {
  onAdded(session: ManagedSession): void;
  onRemoved(sessionId: string): void;
}

/** All sessions of all workspaces, by id. */
export class SessionRegistry {
  /**
   * Sends an event that cannot go through a session's `tell`, because the session is deleted or the event concerns
   * several sessions.
   */
  readonly sendToWorkspace: SendToWorkspace;
  readonly #sessions = new Map<string, ManagedSession>();
  readonly #observers = new Set<RegistryObserver>();
  /** Sessions whose folder another program has moved or deleted. They are kept in case the folder returns. */
  readonly #missing = new Map<string, ManagedSession>();

  constructor(sendToWorkspace: SendToWorkspace) {
    this.sendToWorkspace = sendToWorkspace;
  }

  get(sessionId: string): ManagedSession | undefined {
    return this.#sessions.get(sessionId);
  }

  /** Throws when there is no such session. */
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

  /** Removes a session that is being deleted. From now on it is not saved, and sends no events. */
  remove(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    if (session) session.isDeleted = true;
    this.#sessions.delete(sessionId);
    for (const observer of this.#observers) observer.onRemoved(sessionId);
  }

  /** Keeps a removed session, because its folder may return. */
  keepMissing(session: ManagedSession): void {
    this.#missing.set(session.id, session);
  }

  /** Adds the session again if its folder was missing. Call this when the folder exists. */
  restore(workspace: Workspace, sessionId: string): boolean {
    const session = this.#missing.get(sessionId);
    if (session?.workspace.id !== workspace.id) return false;
    this.#missing.delete(sessionId);
    session.isDeleted = false;
    this.add(session);
    return true;
  }

  /** Returns a function that removes the observer. */
  observe(observer: RegistryObserver): () => void {
    this.#observers.add(observer);
    return () => void this.#observers.delete(observer);
  }
}
