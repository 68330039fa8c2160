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
import { findSessionHeader } from './session-file.ts';

// Lists the sessions of a workspace. It reads only the first line of each file, because there may be thousands.

/** Returns all sessions, including archived and hidden ones. The most recently written one comes first. */
export function listSessions(workspaceRoot: string): SessionMetadata[] {
  const span = perf.span('session.listSessions');
  const folder = getWorkspaceSessionsPath(workspaceRoot);
  // Leaves out folders whose name is not a session id, such as a backup, because they could not be saved or deleted as
  // a session.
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

/** Returns one session in the form of `listSessions`. */
export function readSessionMetadata(workspaceRoot: string, sessionId: string): SessionMetadata | undefined {
  return readSessions(workspaceRoot, [sessionId])[0];
}

function readSessions(workspaceRoot: string, ids: string[]): SessionMetadata[] {
  const folder = getWorkspaceSessionsPath(workspaceRoot);
  // Most sessions of a workspace share one working directory, and expanding a path takes as long as parsing a header.
  const workingDirectories = new Map<string, string | undefined>();
  return ids.flatMap((id) => {
    const file = `${folder}/${id}/${SESSION_FILE}`;
    const header = findSessionHeader(file);
    if (!header) return [];
    const storedFolders = `${header.workingDirectory}\n${header.workspaceRootPath}`;
    if (!workingDirectories.has(storedFolders))
      workingDirectories.set(storedFolders, findWorkingDirectory(header, workspaceRoot));
    // Adds the fields to the header object itself, because copying thousands of headers takes as long as reading them.
    const session: SessionMetadata = Object.assign(header, {
      // The id and the workspace come from the path, because the file in a copied folder still contains those of the
      // original.
      id,
      workspaceRootPath: workspaceRoot,
      storedId: header.id,
      // Keeps a status that the workspace no longer has, because the user may add the status again.
      sessionStatus: header.sessionStatus ?? header.todoState ?? 'todo',
      workingDirectory: workingDirectories.get(storedFolders),
      todoState: undefined,
      enabledSourceSlugs: undefined,
      pendingPlanExecution: undefined,
    });
    return Object.defineProperty(session, 'planCount', planCount);
  });
}

/** Counts the session's plans only when a caller reads the field, because counting takes as long as reading the header. */
const planCount = {
  enumerable: true,
  get(this: SessionMetadata) {
    return listPlanFileNames(this.workspaceRootPath, this.id).length || undefined;
  },
};

const cleanedWorkspaces = new Set<string>();
/** How many session folders are checked before the event loop runs again. Checking them takes a few milliseconds. */
const SESSIONS_AT_ONCE = 500;

/**
 * Deletes the temporary files of writes that were interrupted when the application ended. Runs in the background and
 * once per process and workspace, because it has to check every session folder.
 */
async function removeLeftovers(workspaceRoot: string, ids: string[], listed: ReadonlySet<string>): Promise<void> {
  if (cleanedWorkspaces.has(workspaceRoot)) return;
  cleanedWorkspaces.add(workspaceRoot);
  const folder = getWorkspaceSessionsPath(workspaceRoot);
  for (const [index, id] of ids.entries()) {
    if (index % SESSIONS_AT_ONCE === 0) await eventLoop();
    const file = `${folder}/${id}/${TEMPORARY_SESSION_FILE}`;
    // Checks first, because most folders have no such file, and a failing `unlink` takes many times as long.
    if (!existsSync(file) && listed.has(id)) continue;
    if (sessionPersistenceQueue.isWriting(id, workspaceRoot)) continue;
    // Ignores a failure, because the file only takes up space, and the session's next write replaces it.
    await unlink(file).catch(() => {});
    if (!listed.has(id) && !sessionPersistenceQueue.unsavedCopy(id, workspaceRoot))
      removeEmptyFolders(`${folder}/${id}`);
  }
}

/**
 * Deletes the folder of a session that was being created or deleted when the application ended. Keeps the folder if it
 * contains a file.
 */
function removeEmptyFolders(folder: string): void {
  try {
    for (const name of listFolders(folder)) rmdirSync(`${folder}/${name}`);
    rmdirSync(folder);
  } catch {
    // The folder is not empty. It may contain a conversation with a damaged first line.
  }
}
