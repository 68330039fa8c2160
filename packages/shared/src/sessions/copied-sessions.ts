import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, renameSync, statSync } from 'node:fs';
import {
  atomicWriteFileSync,
  createLogger,
  firstFreeName,
  isRegularFile,
  safeJsonParse,
  toSlug,
} from '../utils/index.ts';
import { getSessionFilePath, getSessionPath } from './folders.ts';
import { toStoredHeader, type StoredHeader } from './header.ts';
import { getExistingSessionIds, SESSION_ID_PATTERN } from './ids.ts';
import { findSessionHeader } from './session-file.ts';
import { listSessions } from './session-list.ts';

const log = createLogger('sessions');

// A session's folder can be copied on its own or with its workspace.

/**
 * Whether two paths lead to the same session. This happens if a workspace is listed twice, by its folder and by a
 * symbolic link to the folder.
 */
export function isSameSession(path: string, otherPath: string): boolean {
  const [one, other] = [path, otherPath].map((each) => statSync(each, { throwIfNoEntry: false }));
  return one?.ino === other?.ino && one?.birthtimeMs === other?.birthtimeMs;
}

/** The names of folders that contain a session, but cannot be its id. File managers give copies such names. */
export function listUnusableNames(workspaceRoot: string): string[] {
  const isUnusable = (name: string) =>
    !SESSION_ID_PATTERN.test(name) && isRegularFile(getSessionFilePath(workspaceRoot, name));
  return [...getExistingSessionIds(workspaceRoot)].filter(isUnusable);
}

/**
 * Makes copied sessions independent of their originals, and returns their ids. `names` are the names of their folders.
 * A session gets a new id if its folder's name cannot be an id, or if another session already has it. Each copy also
 * starts a new conversation with the model, so that its messages do not appear in the original's conversation.
 */
export function detachCopies(
  workspaceRoot: string,
  names: readonly string[],
  isTaken: (id: string) => boolean,
): string[] {
  const existing = getExistingSessionIds(workspaceRoot);
  const newIds = new Map<string, string>();
  for (const name of names) {
    const mayStay = SESSION_ID_PATTERN.test(name) && !isTaken(name);
    const id = mayStay ? name : firstFreeName(toSessionId(name), (each) => isTaken(each) || existing.has(each));
    existing.add(id);
    newIds.set(name, id);
  }
  for (const [name, id] of newIds) {
    const file = getSessionFilePath(workspaceRoot, name);
    const storedId = findSessionHeader(file)?.id;
    const isRenamed = storedId !== name && !existsSync(getSessionFilePath(workspaceRoot, storedId ?? ''));
    if (isRenamed) changeFile(file, (header) => (header.id = id));
    else changeFile(file, (header) => detachHeader(header, id), detachMessage);
    try {
      if (id !== name) renameSync(getSessionPath(workspaceRoot, name), getSessionPath(workspaceRoot, id));
    } catch (error) {
      log.error(`Cannot rename the copied session ${name}:`, error); // the other sessions can still be loaded
    }
  }
  for (const { id, parentSessionId = '' } of listSessions(workspaceRoot)) {
    const newParentId = newIds.get(parentSessionId);
    if (!newParentId || newParentId === parentSessionId) continue;
    changeFile(getSessionFilePath(workspaceRoot, id), (header) => (header.parentSessionId = newParentId));
  }
  return [...newIds.values()];
}

function toSessionId(name: string): string {
  return SESSION_ID_PATTERN.test(name) ? name : toSlug(name, 100) || 'copy';
}

function detachHeader(header: StoredHeader, id: string): void {
  header.id = id;
  // `sdkSessionId` names the conversation that the agent runtime has stored. The runtime does not know the new id, so
  // it starts a new conversation and receives the earlier messages as text.
  if (header.sdkSessionId) header.sdkSessionId = randomUUID();
  // The public page belongs to the original session, which would lose it if the user stopped the sharing in the copy.
  header.sharedUrl = header.sharedId = undefined;
  header.pendingPlanExecution = undefined;
}

/** The original sends its waiting message itself. In the copy, the next message quotes it. */
function detachMessage(line: string): string {
  if (!line.includes('"isQueued":true')) return line;
  const message: unknown = safeJsonParse(line);
  return JSON.stringify({ ...Object(message), isQueued: undefined, queuedBy: undefined, isUnseen: true });
}

/** Leaves a damaged file as it is. */
function changeFile(
  file: string,
  changeHeader: (header: StoredHeader) => void,
  changeMessage = (line: string) => line,
): void {
  try {
    const [headerLine = '', ...messageLines] = readFileSync(file, 'utf8').split('\n');
    const header = toStoredHeader(safeJsonParse(headerLine));
    changeHeader(header);
    atomicWriteFileSync(file, [JSON.stringify(header), ...messageLines.map(changeMessage)].join('\n'));
  } catch (error) {
    log.error(`Cannot change the copied session ${file}:`, error);
  }
}
