import type { SessionFamily, SessionMetadata } from '@zorva-agent/core';
import { listSessions } from './session-list.ts';

// A session can have sub-sessions. A sub-session cannot.

/**
 * The parent and the other sub-sessions of a sub-session. Null for a session without a parent, or whose parent is gone.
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

/** Sorts by the order that the user has set, or by creation time if there is none. */
export function sortSiblings(sessions: SessionMetadata[]): SessionMetadata[] {
  const isOrdered = sessions.some(({ siblingOrder }) => siblingOrder !== undefined);
  const place = ({ siblingOrder = Number.MAX_VALUE, createdAt }: SessionMetadata) =>
    isOrdered ? siblingOrder : createdAt;
  return sessions.toSorted((a, b) => place(a) - place(b));
}
