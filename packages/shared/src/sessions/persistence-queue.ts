import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { StoredSession } from '@zorva-agent/core';
import { atomicWriteFile, atomicWriteFileSync, createLogger, isFolder } from '../utils/index.ts';
import { getWorkspaceSessionsPath } from '../workspaces/index.ts';
import { ensureSessionDir, getSessionPath, SESSION_FILE, TEMPORARY_SESSION_FILE } from './folders.ts';
import { pickSessionFields } from './header.ts';
import { validateSessionId } from './ids.ts';
import { getKnownFile, isChangedByOthers, readStamp, rememberFile } from './known-files.ts';
import { assertReadWhole, formatSessionFile, loadSession } from './session-file.ts';

const log = createLogger('sessions');

/** Together with the write itself, a change is on the disk within half a second. A killed process loses no more. */
const DELAY_MS = 400;
/**
 * After a write, a session is not written again for this many times as long as it took to build its text. So at most a
 * tenth of the time goes into writing, however long the conversation is.
 */
const REST_FACTOR = 20;
const RETRY_MS = 5000;
const FLUSH_ALL_LIMIT_MS = 10_000;
/** How often a write begins again because others have written the file meanwhile. */
const MAX_TRIES = 5;

/**
 * Writes sessions that change many times a second: each one whole, with all that has changed since the last time. A copy
 * stays here until it or a newer one is on the disk.
 */
export class SessionPersistenceQueue {
  /** Called once for each copy that cannot be written. `enqueue` does not fail then: the write is tried again. */
  onFailure?: (sessionId: string, error: unknown) => void;
  /**
   * Called before a write replaces what others have written into the session's file. Returns the copy to write in its
   * place, which has all that is new in the file.
   */
  onChangedByOthers?: (session: StoredSession) => StoredSession;
  /**
   * The newest copy of each session that is not on the disk yet. The key is the session's folder, because a copied
   * workspace has sessions with the same ids.
   */
  readonly #unsaved = new Map<string, StoredSession>();
  /** One for each waiting copy. */
  readonly #timers = new Map<string, { timer: NodeJS.Timeout; due: number }>();
  /** When a session may be written again, unless somebody waits for it. */
  readonly #restsUntil = new Map<string, number>();
  readonly #writes = new Map<string, Promise<void>>();
  readonly #failed = new WeakSet<StoredSession>();

  /**
   * Takes a complete session, which the caller no longer changes. Its messages may be a getter: they are read when the
   * session is written.
   */
  enqueue(session: StoredSession): void {
    try {
      validateSessionId(session.id);
    } catch (error) {
      logFailure(session.id, error);
      return;
    }
    const folder = getSessionPath(session.workspaceRootPath, session.id);
    this.#unsaved.set(folder, session);
    const rest = (this.#restsUntil.get(folder) ?? 0) - performance.now();
    this.#flushAfter(Math.max(DELAY_MS, rest), folder);
  }

  /** Writes the session's waiting copy now. Rejects when that fails; then the copy is written later. */
  flush(sessionId: string, workspaceRoot: string): Promise<void> {
    return this.#flush(getSessionPath(workspaceRoot, sessionId));
  }

  /** Writes everything, also what is added meanwhile. Gives up after ten seconds. */
  async flushAll(): Promise<void> {
    const limit = sleep(FLUSH_ALL_LIMIT_MS, 'late', { ref: false });
    for (let round = 0; this.#unsaved.size > 0; round++) {
      const flushes = [...this.#unsaved.keys()].map((folder) => this.#flush(folder).catch(isReported));
      // A failed write needs some time: a full disk must get room, or a folder come back.
      const flushed = Promise.all([...flushes, sleep(round * 100)]);
      if ((await Promise.race([limit, flushed])) === 'late') return;
    }
  }

  /** Writes what is left without the event loop, for the process's exit handler. */
  flushAllSync(): void {
    for (const session of this.#unsaved.values()) {
      try {
        writeSessionSync(this.#withChangesByOthers(session));
      } catch (error) {
        logFailure(session.id, error);
      }
    }
  }

  /** Forgets the session. A write that is under way goes on, but is not repeated when it fails. */
  cancel(sessionId: string, workspaceRoot: string): void {
    const folder = getSessionPath(workspaceRoot, sessionId);
    this.#unsaved.delete(folder);
    this.#restsUntil.delete(folder);
    this.#stopTimer(folder);
    log.debug(`Cancelled pending write for session ${sessionId}`);
  }

  /** The copy that is not on the disk yet, if there is one. */
  unsavedCopy(sessionId: string, workspaceRoot: string): StoredSession | undefined {
    return this.#unsaved.get(getSessionPath(workspaceRoot, sessionId));
  }

  hasPending(sessionId: string, workspaceRoot: string): boolean {
    return this.#timers.has(getSessionPath(workspaceRoot, sessionId));
  }

  pendingCount(): number {
    return this.#timers.size;
  }

  isWriting(sessionId: string, workspaceRoot: string): boolean {
    return this.#writes.has(getSessionPath(workspaceRoot, sessionId));
  }

  async #flush(folder: string): Promise<void> {
    while (this.#writes.has(folder)) await this.#writes.get(folder)?.catch(isReported);
    const session = this.#unsaved.get(folder);
    if (!session) return;
    this.#stopTimer(folder);
    const write = this.#write(folder, session);
    this.#writes.set(folder, write);
    await write;
  }

  async #write(folder: string, session: StoredSession): Promise<void> {
    try {
      const start = performance.now();
      const written = this.#writeWithChangesByOthers(folder, session);
      // Count only the time that blocks this process. A slow disk must not make a short session wait.
      const now = performance.now();
      this.#restsUntil.set(folder, now + (now - start) * REST_FACTOR);
      await written;
      log.debug(`Wrote session ${session.id}`);
      if (!this.#timers.has(folder)) this.#unsaved.delete(folder);
    } catch (error) {
      logFailure(session.id, error);
      if (this.#unsaved.has(folder) && !this.#timers.has(folder)) this.#flushAfter(RETRY_MS, folder);
      if (!this.#failed.has(session)) this.onFailure?.(session.id, error);
      this.#failed.add(session);
      if (this.#unsaved.has(folder)) throw error; // else the session was deleted meanwhile
    } finally {
      this.#writes.delete(folder);
    }
  }

  async #writeWithChangesByOthers(folder: string, session: StoredSession): Promise<void> {
    for (let tries = 1; ; tries++) {
      const stamp = readStamp(join(folder, SESSION_FILE));
      try {
        return await writeSession(this.#withChangesByOthers(session), stamp);
      } catch (error) {
        const isLast = tries === MAX_TRIES || !this.#unsaved.has(folder);
        if (isLast || !(error instanceof ChangedMeanwhile)) throw error;
      }
    }
  }

  #withChangesByOthers(session: StoredSession): StoredSession {
    const isChanged = isChangedByOthers(session.workspaceRootPath, session.id);
    return (isChanged && this.onChangedByOthers?.(session)) || session;
  }

  /** Or earlier, when the session waits for an earlier moment already. */
  #flushAfter(delay: number, folder: string): void {
    const due = performance.now() + delay;
    if ((this.#timers.get(folder)?.due ?? Infinity) <= due) return;
    this.#stopTimer(folder);
    this.#timers.set(folder, { timer: setTimeout(() => void this.#flush(folder).catch(isReported), delay), due });
  }

  #stopTimer(folder: string): void {
    clearTimeout(this.#timers.get(folder)?.timer);
    this.#timers.delete(folder);
  }
}

/** The one writer of session files. */
export const sessionPersistenceQueue = new SessionPersistenceQueue();

/** Writes a complete session at once. Resolves also when that fails; then it is written later. */
export async function saveSession(session: StoredSession): Promise<void> {
  sessionPersistenceQueue.enqueue(session);
  await sessionPersistenceQueue.flush(session.id, session.workspaceRootPath).catch(isReported);
}

/** The newest copy of a session, from the queue or the disk. Null when neither has a readable one. */
export function loadNewestSession(workspaceRoot: string, sessionId: string): StoredSession | null {
  return sessionPersistenceQueue.unsavedCopy(sessionId, workspaceRoot) ?? loadSession(workspaceRoot, sessionId);
}

/**
 * Changes a stored session and writes it at once. `change` gets the newest copy, on the disk or on its way there, so
 * that changes made at the same time do not lose each other. Returns false when there is no such session.
 */
export async function updateStoredSession(
  workspaceRoot: string,
  sessionId: string,
  change: (session: StoredSession) => void,
): Promise<boolean> {
  const newest = loadNewestSession(workspaceRoot, sessionId);
  if (!newest) return false;
  // Do not change the copy in the queue: it may share its values with the running session.
  const { messages, ...fields } = newest;
  const session = { ...structuredClone(fields), messages: [...messages] };
  change(session);
  await saveSession(session);
  return true;
}

class ChangedMeanwhile extends Error {
  override readonly message = 'Others have written the file at the same time';
}

/** Fails when the file no longer has the given stamp. Then it has something that the session may lack. */
async function writeSession(session: StoredSession, stampBefore: string | undefined): Promise<void> {
  // The folders are made before the first wait: a session that is deleted during the write stays deleted.
  const { file, content, remember } = prepareWrite(session);
  await atomicWriteFile(file, content, {
    temporaryName: TEMPORARY_SESSION_FILE,
    flush: true,
    readOld: assertReadWhole,
    beforeReplacing: (temporary) => {
      const stamp = readStamp(file);
      if (stamp && stamp !== stampBefore) throw new ChangedMeanwhile();
      remember(temporary);
    },
  });
}

function writeSessionSync(session: StoredSession): void {
  const { folder, file, content, remember } = prepareWrite(session);
  // An asynchronous write may be about to rename its older copy over the file. Without that copy it cannot.
  rmSync(join(folder, TEMPORARY_SESSION_FILE), { force: true });
  atomicWriteFileSync(file, content, { readOld: assertReadWhole, beforeReplacing: remember });
}

function prepareWrite({ ...session }: StoredSession) {
  const { id, workspaceRootPath } = session;
  assertWorkspaceThere(session);
  const folder = ensureSessionDir(workspaceRootPath, id);
  const remember = (temporary: string) => {
    const stamp = readStamp(temporary);
    if (stamp) rememberFile(workspaceRootPath, id, { stamp, fields: pickSessionFields(session) });
  };
  return { folder, file: join(folder, SESSION_FILE), content: formatSessionFile(session, folder), remember };
}

/** A session that was stored before is not stored anew where its drive was mounted. */
function assertWorkspaceThere({ id, workspaceRootPath }: StoredSession): void {
  const folder = getWorkspaceSessionsPath(workspaceRootPath);
  if (getKnownFile(workspaceRootPath, id) && !isFolder(folder)) throw new Error(`There is no folder ${folder}`);
}

/** For a failed write: `onFailure` has told of it, and it is tried again. */
function isReported(): void {}

function logFailure(sessionId: string, error: unknown): void {
  log.error(`Failed to write session ${sessionId}:`, error);
}
