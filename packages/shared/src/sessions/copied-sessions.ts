import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync, statSync } from 'node:fs';
import { atomicWriteFileSync, firstFreeName, safeJsonParse } from '../utils/index.ts';
import { getSessionFilePath, getSessionPath } from './folders.ts';
import { toStoredHeader } from './header.ts';
import { listSessions } from './session-list.ts';

/**
 * Whether two paths lead to the same session. This happens if a workspace is listed twice, by its folder and by a
 * symbolic link to the folder.
 */
export function isSameSession(path: string, otherPath: string): boolean {
  const [one, other] = [path, otherPath].map((each) => statSync(each, { throwIfNoEntry: false }));
  return one?.ino === other?.ino && one?.birthtimeMs === other?.birthtimeMs;
}

/**
 * Gives sessions of a copied workspace new ids, because two sessions with the same id cannot be open at the same time.
 * Each copy also starts a new conversation with the model, so that its messages do not appear in the original's
 * conversation.
 */
export function renewSessionIds(workspaceRoot: string, ids: readonly string[], isTaken: (id: string) => boolean): void {
  const sessions = listSessions(workspaceRoot);
  const isKnown = (id: string) => isTaken(id) || sessions.some((session) => session.id === id);
  const newIds = new Map(ids.map((id) => [id, firstFreeName(id, isKnown)]));
  for (const { id, parentSessionId = '' } of sessions) {
    const newId = newIds.get(id);
    const newParentId = newIds.get(parentSessionId);
    if (newId || newParentId) changeHeader(getSessionFilePath(workspaceRoot, id), newId, newParentId);
    if (newId) renameSync(getSessionPath(workspaceRoot, id), getSessionPath(workspaceRoot, newId));
  }
}

function changeHeader(file: string, newId?: string, newParentId?: string): void {
  const content = readFileSync(file);
  const end = content.indexOf('\n');
  const header = toStoredHeader(safeJsonParse(content.toString('utf8', 0, end < 0 ? undefined : end)));
  if (newId) header.id = newId;
  if (newParentId) header.parentSessionId = newParentId;
  // `sdkSessionId` names the conversation that the agent runtime has stored. The runtime does not know the new id, so
  // it starts a new conversation and receives the earlier messages as text.
  if (newId && header.sdkSessionId) header.sdkSessionId = randomUUID();
  const messages = end < 0 ? Buffer.alloc(0) : content.subarray(end);
  atomicWriteFileSync(file, Buffer.concat([Buffer.from(JSON.stringify(header)), messages]));
}
