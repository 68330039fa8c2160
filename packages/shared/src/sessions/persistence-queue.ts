import type { StoredSession } from '@zorva-agent/core';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { atomicWriteFile, atomicWriteFileSync, debug } from '../utils/index.ts';
import { ensureSessionDir, SESSION_FILE, TEMPORARY_SESSION_FILE } from './folders.ts';
import { validateSessionId } from './ids.ts';
import { formatSessionFile, loadSession } from './session-file.ts';

const RETRY_MS = 5000;
const FLUSH_ALL_LIMIT_MS = 10_000;

/**
 * Writes sessions that change many times a second: each one whole, once it has been quiet for a while. A copy stays
 * here until it or a newer one is on the disk.
 */
export class SessionPersistenceQueue {
  readonly debounceMs: number;
  /** The newest copy of each session that is not on the disk yet: it waits, or is being written. */
  readonly #unsaved = new Map<string, StoredSession>();
  /** One for each copy that waits. */
  readonly #timers = new Map<string, NodeJS.Timeout>();
  readonly #writes = new Map<string, Promise<void>>();

  constructor(debounceMs = 500) {
    this.debounceMs = debounceMs;
  }

  /** Takes a complete session, which the caller no longer changes. */
  enqueue(session: StoredSession): void {
    try {
      validateSessionId(session.id);
    } catch (error) {
      logFailure(session.id, error);
      return;
    }
    this.#unsaved.set(session.id, session);
    this.#flushAfter(this.debounceMs, session.id);
  }

  /** Writes the session's waiting copy now. Resolves also when that fails; then the copy is written later. */
  async flush(sessionId: string): Promise<void> {
    while (this.#writes.has(sessionId)) await this.#writes.get(sessionId);
    const session = this.#unsaved.get(sessionId);
    if (!session) return;
    this.#stopTimer(sessionId);
    const write = this.#write(session);
    this.#writes.set(sessionId, write);
    await write;
  }

  /** Writes until nothing is left, also what is handed over meanwhile. Gives up after ten seconds. */
  async flushAll(): Promise<void> {
    const limit = sleep(FLUSH_ALL_LIMIT_MS, 'late', { ref: false });
    for (let round = 0; this.#unsaved.size > 0; round++) {
      const flushes = [...this.#unsaved.keys()].map((id) => this.flush(id));
      // What could not be written needs a while: for a full disk to have room, or a folder to come back.
      const flushed = Promise.all([...flushes, sleep(round * 100)]);
      if ((await Promise.race([limit, flushed])) === 'late') return;
    }
  }

  /** For the exit handler of the process: writes what is left, without the event loop. */
  flushAllSync(): void {
    for (const session of this.#unsaved.values()) {
      try {
        writeSessionSync(session);
      } catch (error) {
        logFailure(session.id, error);
      }
    }
  }

  /** Forgets the session. A write that is under way goes on, but is not repeated when it fails. */
  cancel(sessionId: string): void {
    this.#unsaved.delete(sessionId);
    this.#stopTimer(sessionId);
    debug(`[PersistenceQueue] Cancelled pending write for session ${sessionId}`);
  }

  /** What the session's file will hold soon. Nothing when it holds it already. */
  unsavedCopy(sessionId: string): StoredSession | undefined {
    return this.#unsaved.get(sessionId);
  }

  hasPending(sessionId: string): boolean {
    return this.#timers.has(sessionId);
  }

  pendingCount(): number {
    return this.#timers.size;
  }

  isWriting(sessionId: string): boolean {
    return this.#writes.has(sessionId);
  }

  async #write(session: StoredSession): Promise<void> {
    const { id } = session;
    try {
      await writeSession(session);
      debug(`[PersistenceQueue] Wrote session ${id}`);
      if (!this.hasPending(id)) this.#unsaved.delete(id);
    } catch (error) {
      logFailure(id, error);
      if (this.#unsaved.has(id) && !this.hasPending(id)) this.#flushAfter(RETRY_MS, id);
    }
    this.#writes.delete(id);
  }

  #flushAfter(delay: number, sessionId: string): void {
    this.#stopTimer(sessionId);
    this.#timers.set(
      sessionId,
      setTimeout(() => void this.flush(sessionId), delay),
    );
  }

  #stopTimer(sessionId: string): void {
    clearTimeout(this.#timers.get(sessionId));
    this.#timers.delete(sessionId);
  }
}

/** The one writer of session files. */
export const sessionPersistenceQueue = new SessionPersistenceQueue();

/** Writes a complete session at once. */
export async function saveSession(session: StoredSession): Promise<void> {
  sessionPersistenceQueue.enqueue(session);
  await sessionPersistenceQueue.flush(session.id);
}

/**
 * Changes a stored session and writes it at once. `change` gets the newest copy, on the disk or on its way there, so
 * that changes made at the same time do not lose each other. Answers false when there is no such session.
 */
export async function updateStoredSession(
  workspaceRoot: string,
  sessionId: string,
  change: (session: StoredSession) => void,
): Promise<boolean> {
  const newest = sessionPersistenceQueue.unsavedCopy(sessionId) ?? loadSession(workspaceRoot, sessionId);
  if (!newest) return false;
  // The copy in the queue is not ours to change, and may share its values with the session that runs.
  const { messages, ...fields } = newest;
  const session = { ...structuredClone(fields), messages: [...messages] };
  change(session);
  await saveSession(session);
  return true;
}

async function writeSession(session: StoredSession): Promise<void> {
  // The folders are made before the first wait: a session that is deleted during the write stays deleted.
  const folder = ensureSessionDir(session.workspaceRootPath, session.id);
  await atomicWriteFile(join(folder, SESSION_FILE), formatSessionFile(session, folder), {
    temporaryName: TEMPORARY_SESSION_FILE,
    flush: true,
  });
}

function writeSessionSync(session: StoredSession): void {
  const folder = ensureSessionDir(session.workspaceRootPath, session.id);
  // An asynchronous write may be about to rename its older copy over the file. Without that copy it cannot.
  rmSync(join(folder, TEMPORARY_SESSION_FILE), { force: true });
  atomicWriteFileSync(join(folder, SESSION_FILE), formatSessionFile(session, folder));
}

function logFailure(sessionId: string, error: unknown): void {
  console.error(`[PersistenceQueue] Failed to write session ${sessionId}:`, error);
}
