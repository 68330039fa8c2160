import type { SessionFamily, SessionMetadata } from '@zorva-agent/core';
import { listSessions } from './session-list.ts';
import { updateSessionMetadata } from './storage.ts';

// A session may have sub-sessions, which have none themselves. Families as the files tell of them.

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

/** Answers for how many sessions it was done. */
export async function unarchiveSessionCascade(
  workspaceRoot: string,
  sessionId: string,
  includeChildren = true,
): Promise<number> {
  const children = includeChildren ? getChildSessions(workspaceRoot, sessionId) : [];
  const archived = children.filter(({ isArchived }) => isArchived);
  for (const id of [sessionId, ...archived.map((child) => child.id)]) {
    await updateSessionMetadata(workspaceRoot, id, { isArchived: false, archivedAt: undefined });
  }
  return archived.length + 1;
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
