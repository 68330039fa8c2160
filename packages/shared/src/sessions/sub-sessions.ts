import type { SessionFamily, SessionMetadata, SessionPersistentFields } from '@zorva-agent/core';
import { SESSION_ID_PATTERN } from './ids.ts';
import { loadNewestSession, updateStoredSession } from './persistence-queue.ts';
import { listSessions } from './session-list.ts';
import { archiveSession, createSession, deleteSession, type NewSessionFields, unarchiveSession } from './storage.ts';

// A session may have sub-sessions, which have none themselves. A cascade treats a session and its sub-sessions alike.

/** Its folder, permission mode, sources and model are the parent's, unless the fields say otherwise. */
export async function createSubSession(
  workspaceRoot: string,
  parentSessionId: string,
  fields: Omit<NewSessionFields, 'hidden' | 'isFlagged' | 'parentSessionId'> = {},
): Promise<SessionPersistentFields> {
  const parent = loadNewestSession(workspaceRoot, parentSessionId);
  if (!parent) throw new Error(`Parent session not found: ${parentSessionId}`);
  if (parent.parentSessionId) throw new Error('Cannot create sub-session of a sub-session (max 1 level)');
  return createSession(workspaceRoot, {
    name: fields.name,
    sessionStatus: fields.sessionStatus,
    labels: fields.labels,
    workingDirectory: fields.workingDirectory ?? parent.workingDirectory,
    permissionMode: fields.permissionMode ?? parent.permissionMode,
    enabledSourceSlugs: fields.enabledSourceSlugs ?? parent.enabledSourceSlugs,
    model: fields.model ?? parent.model,
    parentSessionId,
  });
}

export function getChildSessions(workspaceRoot: string, sessionId: string): SessionMetadata[] {
  return childrenOf(sessionId, listSessions(workspaceRoot));
}

export function hasChildren(workspaceRoot: string, sessionId: string): boolean {
  return getChildSessions(workspaceRoot, sessionId).length > 0;
}

/** Null also when the parent has been deleted. */
export function getParentSession(workspaceRoot: string, sessionId: string): SessionMetadata | null {
  return getSessionFamily(workspaceRoot, sessionId)?.parent ?? null;
}

export function getSiblingsSessions(workspaceRoot: string, sessionId: string): SessionMetadata[] {
  const sessions = listSessions(workspaceRoot);
  return siblingsOf(findSession(sessionId, sessions), sessions);
}

/** Null for a session without a parent. */
export function getSessionFamily(workspaceRoot: string, sessionId: string): SessionFamily | null {
  const sessions = listSessions(workspaceRoot);
  const self = findSession(sessionId, sessions);
  const parent = findSession(self?.parentSessionId, sessions);
  return self && parent ? { parent, siblings: siblingsOf(self, sessions), self } : null;
}

/** In the order that the user gave them, if any, else the oldest first. */
export function sortSiblings(sessions: SessionMetadata[]): SessionMetadata[] {
  const isOrdered = sessions.some(({ siblingOrder }) => siblingOrder !== undefined);
  const place = ({ siblingOrder = Number.MAX_VALUE, createdAt }: SessionMetadata) =>
    isOrdered ? siblingOrder : createdAt;
  return sessions.toSorted((a, b) => place(a) - place(b));
}

export async function updateSiblingOrder(workspaceRoot: string, orderedSessionIds: string[]): Promise<void> {
  for (const [siblingOrder, id] of orderedSessionIds.entries()) {
    await updateStoredSession(workspaceRoot, id, (session) => {
      session.siblingOrder = siblingOrder;
    });
  }
}

/** Like the others, answers for how many sessions it was done. */
export async function archiveSessionCascade(workspaceRoot: string, sessionId: string): Promise<number> {
  const children = getChildSessions(workspaceRoot, sessionId);
  for (const { id } of children) await archiveSession(workspaceRoot, id);
  await archiveSession(workspaceRoot, sessionId);
  return children.length + 1;
}

export async function unarchiveSessionCascade(
  workspaceRoot: string,
  sessionId: string,
  includeChildren = true,
): Promise<number> {
  const children = includeChildren ? getChildSessions(workspaceRoot, sessionId) : [];
  const archived = children.filter(({ isArchived }) => isArchived);
  await unarchiveSession(workspaceRoot, sessionId);
  for (const { id } of archived) await unarchiveSession(workspaceRoot, id);
  return archived.length + 1;
}

export function deleteSessionCascade(workspaceRoot: string, sessionId: string): number {
  // A damaged file may name an empty parent: its session is nobody's child.
  if (!SESSION_ID_PATTERN.test(sessionId)) return 0;
  const ids = [...getChildSessions(workspaceRoot, sessionId).map(({ id }) => id), sessionId];
  return ids.filter((id) => deleteSession(workspaceRoot, id)).length;
}

function findSession(sessionId: string | undefined, sessions: SessionMetadata[]): SessionMetadata | undefined {
  return sessions.find(({ id }) => id === sessionId);
}

function childrenOf(sessionId: string, sessions: SessionMetadata[]): SessionMetadata[] {
  return sortSiblings(sessions.filter(({ parentSessionId }) => parentSessionId === sessionId));
}

function siblingsOf(self: SessionMetadata | undefined, sessions: SessionMetadata[]): SessionMetadata[] {
  if (!self?.parentSessionId) return [];
  return childrenOf(self.parentSessionId, sessions).filter(({ id }) => id !== self.id);
}
