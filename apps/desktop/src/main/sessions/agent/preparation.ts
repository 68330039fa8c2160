import { getSessionPath } from '@zorva-agent/shared/sessions';
import { createLogger, isFolder } from '@zorva-agent/shared/utils';
import { endSpareAgent, type ManagedSession } from '../session/managed-session.ts';
import type { SessionAgents } from './agents.ts';

const log = createLogger('session');

/** How long a prepared runtime is kept after the user has stopped typing. */
const IDLE_LIMIT_MS = 2 * 60_000;

/**
 * Starts the runtime of the session in which the user is typing, so that the answer begins sooner. The whole application
 * has at most one such runtime, because each uses more than a hundred megabytes of memory.
 */
export class Preparation {
  readonly #agents: Pick<SessionAgents, 'prepareAgent'>;
  #session: ManagedSession | undefined;
  #typedAt = 0;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(agents: Pick<SessionAgents, 'prepareAgent'>) {
    this.#agents = agents;
  }

  /** Called every few seconds while the user types. */
  noteTyping(session: ManagedSession): void {
    if (this.#session !== session) this.end();
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => this.end(), IDLE_LIMIT_MS).unref();
    this.#session = session;
    this.#typedAt = Date.now();
    void this.#prepare(session);
  }

  /** Whether the user is typing a message in the session. Still true during a pause of less than two minutes. */
  isTypedIn(session: ManagedSession): boolean {
    return this.#session === session && this.#typedAt > session.lastMessageAt;
  }

  /** Called at the end of a turn, because the user may have begun to type the next message during the turn. */
  noteTurnEnd(session: ManagedSession): void {
    if (this.#session !== session) endPreparation(session); // The turn was stopped before it needed the runtime.
    else if (this.isTypedIn(session)) void this.#prepare(session);
  }

  /** Ends the runtime that waits for a message, unless the message has already been sent. */
  end(session = this.#session): void {
    if (!session || this.#session !== session) return;
    clearTimeout(this.#idleTimer);
    this.#session = undefined;
    if (!session.turn) endPreparation(session);
  }

  async #prepare(session: ManagedSession): Promise<void> {
    const folder = getSessionPath(session.workspace.rootPath, session.id);
    // If another program has deleted the session's folder, no runtime is started, because it would create the folder
    // again. The deleted session would then stay in the list.
    const isWanted = () => this.#session === session && !session.turn && !session.isDeleted && isFolder(folder);
    if (!isWanted()) return;
    try {
      await this.#agents.prepareAgent(session, isWanted);
    } catch (error) {
      // Not shown to the user, because the message will fail for the same reason and report it.
      log.debug(`The runtime of session ${session.id} cannot be prepared:`, error);
    }
  }
}

function endPreparation(session: ManagedSession): void {
  session.agent?.endPreparation();
  endSpareAgent(session);
}
