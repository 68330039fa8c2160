import { existsSync, rmdirSync } from 'node:fs';
import { unlink } from 'node:fs/promises';
import { setImmediate as eventLoop } from 'node:timers/promises';
import type { SessionMetadata } from '@zorva-agent/core';
import { listFolders, perf } from '../utils/index.ts';
import { getWorkspaceSessionsPath } from '../workspaces/index.ts';
import { listPlanFileNames, SESSION_FILE, TEMPORARY_SESSION_FILE } from './folders.ts';
import { findWorkingDirectory } from './header.ts';
import { SESSION_ID_PATTERN } from './ids.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import { readLongSessionHeader, readSessionHeader } from './session-file.ts';

// The sessions of a workspace, from the first lines of their files: there may be thousands, and every start lists them.

/** Archived and hidden ones included. The last written comes first. */
export function listSessions(workspaceRoot: string): SessionMetadata[] {
  const span = perf.span('session.listSessions');
  const folder = getWorkspaceSessionsPath(workspaceRoot);
  // A folder whose name is no id, such as someone's backup, is no session: it could be neither saved nor deleted.
  const ids = listFolders(folder).filter((name) => SESSION_ID_PATTERN.test(name));
  span.mark('readdir');
  const sessions = ids.length > 0 ? readSessions(workspaceRoot, ids) : [];
  span.mark('parsed');
  span.setMetadata('count', sessions.length);
  sessions.sort((a, b) => b.lastUsedAt - a.lastUsedAt);
  span.end();
  void removeLeftovers(workspaceRoot, ids, new Set(sessions.map(({ id }) => id)));
  return sessions;
}

/** One session as `listSessions` has it. */
export function readSessionMetadata(workspaceRoot: string, sessionId: string): SessionMetadata | undefined {
  return readSessions(workspaceRoot, [sessionId])[0];
}

function readSessions(workspaceRoot: string, ids: string[]): SessionMetadata[] {
  const folder = getWorkspaceSessionsPath(workspaceRoot);
  return ids.flatMap((id) => {
    const file = `${folder}/${id}/${SESSION_FILE}`;
    const header = readSessionHeader(file) ?? readLongSessionHeader(file);
    if (!header) return [];
    const workingDirectory = findWorkingDirectory(header, workspaceRoot);
    // The same object: copies of thousands would take as long as reading them.
    const session: SessionMetadata = Object.assign(header, {
      // Where the file is, not what it says: a copied folder still names the session that it was copied from.
      id,
      workspaceRootPath: workspaceRoot,
      // Also one that the workspace no longer has: the next edit of its statuses may bring it back.
      sessionStatus: header.sessionStatus ?? header.todoState ?? 'todo',
      workingDirectory,
      todoState: undefined,
      enabledSourceSlugs: undefined,
      pendingPlanExecution: undefined,
    });
    return Object.defineProperty(session, 'planCount', planCount);
  });
}

/** Counted when it is asked for, which is rare: counting takes as long as reading the header. */
const planCount = {
  enumerable: true,
  get(this: SessionMetadata) {
    return listPlanFileNames(this.workspaceRootPath, this.id).length || undefined;
  },
};

const cleanedWorkspaces = new Set<string>();
/** So many are asked in a few milliseconds. */
const SESSIONS_AT_ONCE = 500;

/**
 * Removes what was being written when the application last ended: once in the life of the process, and after the list,
 * because each session has to be asked.
 */
async function removeLeftovers(workspaceRoot: string, ids: string[], listed: ReadonlySet<string>): Promise<void> {
  if (cleanedWorkspaces.has(workspaceRoot)) return;
  cleanedWorkspaces.add(workspaceRoot);
  const folder = getWorkspaceSessionsPath(workspaceRoot);
  for (const [index, id] of ids.entries()) {
    if (index % SESSIONS_AT_ONCE === 0) await eventLoop();
    const file = `${folder}/${id}/${TEMPORARY_SESSION_FILE}`;
    // Most have none, and a removal that fails costs many times as much as the question.
    if (!existsSync(file) && listed.has(id)) continue;
    if (sessionPersistenceQueue.isWriting(id, workspaceRoot)) continue;
    // One that stays only takes room, and the session's next write replaces it.
    await unlink(file).catch(() => {});
    if (!listed.has(id) && !sessionPersistenceQueue.unsavedCopy(id, workspaceRoot))
      removeEmptyFolders(`${folder}/${id}`);
  }
}

/** For a session that was being made or deleted when the application ended. A folder that holds a file stays. */
function removeEmptyFolders(folder: string): void {
  try {
    for (const name of listFolders(folder)) rmdirSync(`${folder}/${name}`);
    rmdirSync(folder);
  } catch {
    // It holds something: perhaps a conversation whose first line is damaged.
  }
}
