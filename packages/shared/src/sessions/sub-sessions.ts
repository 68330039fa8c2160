import type { SessionFamily, SessionMetadata } from '@zorva-agent/core';
import { listSessions } from './session-list.ts';

// A session can have sub-sessions, but a sub-session cannot have any itself.

/**
 * Returns a sub-session together with its parent and the parent's other sub-sessions. Returns null if the session is
 * not a sub-session, or if its parent no longer exists.
 */
export function getSessionFamily(workspaceRoot: string, sessionId: string): SessionFamily | null {
  const sessions = listSessions(workspaceRoot);
  const self = findSession(sessionId, sessions);
  const parent = findSession(self?.parentSessionId, sessions);
  return self && parent ? { parent, siblings: siblingsOf(self, sessions), self } : null;
}

export function findSession(
  sessionId: string | undefined,
  sessions: readonly SessionMetadata[],
): SessionMetadata | undefined {
  return sessions.find(({ id }) => id === sessionId);
}

export function childrenOf(sessionId: string, sessions: readonly SessionMetadata[]): SessionMetadata[] {
  return sortSiblings(sessions.filter(({ parentSessionId }) => parentSessionId === sessionId));
}

export function siblingsOf(self: SessionMetadata | undefined, sessions: readonly SessionMetadata[]): SessionMetadata[] {
  if (!self?.parentSessionId) return [];
  return childrenOf(self.parentSessionId, sessions).filter(({ id }) => id !== self.id);
}

/** Sorts sub-sessions by the order that the user has set, or by creation time if the user has set none. */
export function sortSiblings(sessions: SessionMetadata[]): SessionMetadata[] {
  const isOrdered = sessions.some(({ siblingOrder }) => siblingOrder !== undefined);
  const place = ({ siblingOrder = Number.MAX_VALUE, createdAt }: SessionMetadata) =>
    isOrdered ? siblingOrder : createdAt;
  return sessions.toSorted((a, b) => place(a) - place(b));
}
