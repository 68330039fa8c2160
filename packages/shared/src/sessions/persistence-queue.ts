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
import { assertReadWhole, formatSessionFile, isCutOff, loadSession } from './session-file.ts';

const log = createLogger('sessions');

/**
 * The delay before a change is written. The delay and the write together take less than half a second, so a killed
 * process loses no more than that.
 */
const DELAY_MS = 400;
/**
 * The queue waits after a write before it writes the same session again. The wait is this many times as long as
 * preparing the file's content took. So writing takes at most a tenth of the process's time, even for a very long
 * conversation.
 */
const REST_FACTOR = 20;
const RETRY_MS = 5000;
const FLUSH_ALL_LIMIT_MS = 10_000;
/** How often a write is tried if others write the same file at the same time. */
const MAX_TRIES = 5;
/** A file that ends in the middle of a line is replaced only if it has not changed for this time. */
const COPY_PAUSE_MS = 1000;
const COPY_LIMIT_MS = 30_000;

/**
 * Writes sessions that change many times a second. Each write contains the whole session with all changes so far. The
 * queue keeps a session until its newest version is on the disk.
 */
export class SessionPersistenceQueue {
  /** Called once for each version that cannot be written. The queue tries again later. */
  onFailure?: (sessionId: string, error: unknown) => void;
  /**
   * Called before a write if others have changed the session's file since this process last read or wrote it. Returns
   * the version to write instead, which includes the others' changes.
   */
  onChangedByOthers?: (session: StoredSession) => StoredSession;
  /** Called when the newest version of a session is on the disk. */
  onSaved?: (session: StoredSession) => void;
  /** Called after a write has replaced a damaged file. `keptFile` is the path of a copy of the damaged file. */
  onDamagedFileKept?: (sessionId: string, keptFile: string) => void;
  /**
   * The newest version of each session that is not on the disk yet. The key is the session's folder, because a copied
   * workspace has sessions with the same ids.
   */
  readonly #unsaved = new Map<string, StoredSession>();
  /** The timers of the sessions that wait to be written, by the session's folder. */
  readonly #timers = new Map<string, { timer: NodeJS.Timeout; due: number }>();
  /** The earliest time of each session's next write, by the session's folder. `flush` ignores it. */
  readonly #restsUntil = new Map<string, number>();
  readonly #writes = new Map<string, Promise<void>>();
  readonly #failed = new WeakSet<StoredSession>();

  /**
   * Adds a complete session to the queue. The caller must not change the object afterwards. `messages` can be a getter,
   * which is called when the session is written.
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

  /**
   * Writes the session immediately if it has unsaved changes. Rejects if the write fails. The queue then tries again
   * later.
   */
  flush(sessionId: string, workspaceRoot: string): Promise<void> {
    return this.#flush(getSessionPath(workspaceRoot, sessionId));
  }

  /** Tries once to write each session with unsaved changes. Resolves to false if one of them cannot be written. */
  async tryAll(): Promise<boolean> {
    const flushes = await Promise.allSettled([...this.#unsaved.keys()].map((folder) => this.#flush(folder)));
    return flushes.every(({ status }) => status === 'fulfilled');
  }

  /** Writes all sessions, including those that are added in the meantime. Gives up after ten seconds. */
  async flushAll(): Promise<void> {
    const limit = sleep(FLUSH_ALL_LIMIT_MS, 'late', { ref: false });
    for (let round = 0; this.#unsaved.size > 0; round++) {
      const flushes = [...this.#unsaved.keys()].map((folder) => this.#flush(folder).catch(isReported));
      // Waits longer after each round, so that a full disk or a missing folder has time to recover.
      const flushed = Promise.all([...flushes, sleep(round * 100)]);
      if ((await Promise.race([limit, flushed])) === 'late') return;
    }
  }

  /** Writes all sessions synchronously. Called by the exit handler of the process. */
  flushAllSync(): void {
    for (const session of this.#unsaved.values()) {
      try {
        writeSessionSync(this.#withChangesByOthers(session));
      } catch (error) {
        logFailure(session.id, error);
      }
    }
  }

  /** Removes the session from the queue. A running write continues, but is not repeated if it fails. */
  cancel(sessionId: string, workspaceRoot: string): void {
    const folder = getSessionPath(workspaceRoot, sessionId);
    this.#unsaved.delete(folder);
    this.#restsUntil.delete(folder);
    this.#stopTimer(folder);
    log.debug(`Cancelled pending write for session ${sessionId}`);
  }

  /** The session's newest version, if it is not on the disk yet. */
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
      const file = join(folder, SESSION_FILE);
      if (isCutOff(file)) {
        await untilCopied(file);
        if (!this.#unsaved.has(folder)) return; // the session was deleted in the meantime
      }
      const start = performance.now();
      const written = this.#writeWithChangesByOthers(folder, session);
      // Measures only how long preparing the content blocks this process. The time of the disk does not count, so that
      // a slow disk does not delay short sessions.
      const now = performance.now();
      this.#restsUntil.set(folder, now + (now - start) * REST_FACTOR);
      const keptFile = await written;
      log.debug(`Wrote session ${session.id}`);
      if (!this.#timers.has(folder)) {
        this.#unsaved.delete(folder);
        this.onSaved?.(session);
      }
      if (keptFile) this.onDamagedFileKept?.(session.id, keptFile);
    } catch (error) {
      logFailure(session.id, error);
      if (this.#unsaved.has(folder) && !this.#timers.has(folder)) this.#flushAfter(RETRY_MS, folder);
      if (!this.#failed.has(session)) this.onFailure?.(session.id, error);
      this.#failed.add(session);
      // A session that is no longer in the queue was deleted, so its error does not matter.
      if (this.#unsaved.has(folder)) throw error;
    } finally {
      this.#writes.delete(folder);
    }
  }

  async #writeWithChangesByOthers(folder: string, session: StoredSession): Promise<string | null> {
    const file = join(folder, SESSION_FILE);
    for (let tries = 1; ; tries++) {
      const stamp = readStamp(file);
      try {
        return await writeSession(this.#withChangesByOthers(session), stamp);
      } catch (error) {
        if (error instanceof ChangedMeanwhile) await untilCopied(file);
        const isLast = tries === MAX_TRIES || !this.#unsaved.has(folder);
        if (isLast || !(error instanceof ChangedMeanwhile)) throw error;
      }
    }
  }

  #withChangesByOthers(session: StoredSession): StoredSession {
    const isChanged = isChangedByOthers(session.workspaceRootPath, session.id);
    return (isChanged && this.onChangedByOthers?.(session)) || session;
  }

  /** Writes the session after the delay, or earlier if an existing timer ends before that. */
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

/** The queue through which all session files are written. */
export const sessionPersistenceQueue = new SessionPersistenceQueue();

/** Writes a complete session immediately. Resolves even if the write fails, because the queue then tries again. */
export async function saveSession(session: StoredSession): Promise<void> {
  sessionPersistenceQueue.enqueue(session);
  await sessionPersistenceQueue.flush(session.id, session.workspaceRootPath).catch(isReported);
}

/** Returns the newest version of a session, from the queue or the disk, or null if the session does not exist. */
export function loadNewestSession(workspaceRoot: string, sessionId: string): StoredSession | null {
  return sessionPersistenceQueue.unsavedCopy(sessionId, workspaceRoot) ?? loadSession(workspaceRoot, sessionId);
}

/**
 * Changes a stored session and writes it without delay. `change` receives the newest version, from the queue or the
 * disk, so that no change made at the same time is lost. Returns false if the session does not exist.
 */
export async function updateStoredSession(
  workspaceRoot: string,
  sessionId: string,
  change: (session: StoredSession) => void,
): Promise<boolean> {
  const newest = loadNewestSession(workspaceRoot, sessionId);
  if (!newest) return false;
  // Copies the fields before changing them, because a version in the queue may share its objects with the running
  // session.
  const { messages, ...fields } = newest;
  const session = { ...structuredClone(fields), messages: [...messages] };
  change(session);
  await saveSession(session);
  return true;
}

class ChangedMeanwhile extends Error {
  override readonly message = 'Others have written the file at the same time';
}

/**
 * Waits while another program copies a version of the session to its place. If the file were replaced now, the rest of
 * that version would be lost.
 */
async function untilCopied(file: string): Promise<void> {
  const limit = performance.now() + COPY_LIMIT_MS;
  let stamp: string | undefined;
  while (isCutOff(file) && stamp !== (stamp = readStamp(file)) && performance.now() < limit) await sleep(COPY_PAUSE_MS);
}

/**
 * Writes the session's file. Throws if another program has written the file since its stamp was `stampBefore`, because
 * the write would then delete that program's changes. Returns the path where a damaged old file was kept, or null.
 */
async function writeSession(session: StoredSession, stampBefore: string | undefined): Promise<string | null> {
  // Creates the session's folders now, before the first `await`. If they were created later, a session that the user
  // deletes during the write would get a new folder.
  const { file, content, remember } = prepareWrite(session);
  return atomicWriteFile(file, content, {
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
  // Deletes the temporary file of a running asynchronous write. That write could otherwise replace the file with its
  // older version afterwards.
  rmSync(join(folder, TEMPORARY_SESSION_FILE), { force: true });
  atomicWriteFileSync(file, content, { readOld: assertReadWhole, beforeReplacing: remember });
}

function prepareWrite({ ...session }: StoredSession) {
  const { id, workspaceRootPath } = session;
  assertWorkspaceThere(session);
  const folder = ensureSessionDir(workspaceRootPath, id);
  const lastUsedAt = Date.now(); // The header gets the same time or a slightly later one.
  const remember = (temporary: string) => {
    const stamp = readStamp(temporary);
    const fields = { ...pickSessionFields(session), lastUsedAt };
    if (stamp) rememberFile(workspaceRootPath, id, { stamp, fields });
  };
  return { folder, file: join(folder, SESSION_FILE), content: formatSessionFile(session, folder), remember };
}

/**
 * Throws if the drive with the session's workspace is gone. Otherwise the write would create the workspace's folder on
 * another disk, in the empty mount point.
 */
function assertWorkspaceThere({ id, workspaceRootPath }: StoredSession): void {
  const folder = getWorkspaceSessionsPath(workspaceRootPath);
  if (getKnownFile(workspaceRootPath, id) && !isFolder(folder)) throw new Error(`There is no folder ${folder}`);
}

/** Ignores the error of a failed write, because `onFailure` has reported it and the queue tries again. */
function isReported(): void {}

function logFailure(sessionId: string, error: unknown): void {
  log.error(`Failed to write session ${sessionId}:`, error);
}
