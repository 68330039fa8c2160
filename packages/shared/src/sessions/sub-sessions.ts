import type { SessionFamily, SessionMetadata, SessionPersistentFields } from '@zorva-agent/core';
import { listSessions } from './session-list.ts';
import { loadNewestSession, updateStoredSession } from './persistence-queue.ts';
import { archiveSession, createSession, deleteSession, unarchiveSession, type NewSessionFields } from './storage.ts';

// A session may have sub-sessions, which have none themselves. Families as the files tell of them.

/** What the fields leave open is as in the parent, but for name, status and labels. */
export async function createSubSession(
  workspaceRoot: string,
  parentSessionId: string,
  fields: Omit<NewSessionFields, 'parentSessionId'> = {},
): Promise<SessionPersistentFields> {
  const parent = loadNewestSession(workspaceRoot, parentSessionId);
  if (!parent) throw new Error(`Parent session not found: ${parentSessionId}`);
  if (parent.parentSessionId) throw new Error('Cannot create sub-session of a sub-session (max 1 level)');
  const { workingDirectory, permissionMode, enabledSourceSlugs, model } = parent;
  const inherited = { workingDirectory, permissionMode, enabledSourceSlugs, model };
  return createSession(workspaceRoot, { ...inherited, ...fields, parentSessionId });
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

/** Each gets the place that it has in the list. An empty id leaves its place free. */
export async function updateSiblingOrder(workspaceRoot: string, orderedSessionIds: readonly string[]): Promise<void> {
  const changes = orderedSessionIds.map(async (id, siblingOrder) => {
    if (id) await updateStoredSession(workspaceRoot, id, (session) => void Object.assign(session, { siblingOrder }));
  });
  await Promise.all(changes);
}

// A cascade takes the sub-sessions along. Each returns for how many sessions it was done.

export async function archiveSessionCascade(workspaceRoot: string, sessionId: string): Promise<number> {
  const family = getFamilyIds(workspaceRoot, sessionId);
  await Promise.all(family.map((id) => archiveSession(workspaceRoot, id)));
  return family.length;
}

export async function deleteSessionCascade(workspaceRoot: string, sessionId: string): Promise<number> {
  const family = getFamilyIds(workspaceRoot, sessionId);
  return family.filter((id) => deleteSession(workspaceRoot, id)).length;
}

export async function unarchiveSessionCascade(
  workspaceRoot: string,
  sessionId: string,
  includeChildren = true,
): Promise<number> {
  const children = includeChildren ? getChildSessions(workspaceRoot, sessionId) : [];
  const archived = children.filter(({ isArchived }) => isArchived);
  for (const id of [sessionId, ...archived.map((child) => child.id)]) {
    await unarchiveSession(workspaceRoot, id);
  }
  return archived.length + 1;
}

/** The sub-sessions come first. */
function getFamilyIds(workspaceRoot: string, sessionId: string): string[] {
  return [...getChildSessions(workspaceRoot, sessionId).map(({ id }) => id), sessionId];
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
