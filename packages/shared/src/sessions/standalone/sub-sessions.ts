import type { SessionMetadata, SessionPersistentFields } from '@zorva-agent/core';
import { loadNewestSession, updateStoredSession } from '../persistence-queue.ts';
import { listSessions } from '../session-list.ts';
import { childrenOf, findSession, getSessionFamily, siblingsOf } from '../sub-sessions.ts';
import { archiveSession, createSession, deleteSession, unarchiveSession, type NewSessionFields } from './storage.ts';

/**
 * Creates a sub-session. It gets the working directory, permission mode, sources and model of the parent, unless
 * `fields` contains them.
 */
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

/** Returns null if the session has no parent, or if the parent has been deleted. */
export function getParentSession(workspaceRoot: string, sessionId: string): SessionMetadata | null {
  return getSessionFamily(workspaceRoot, sessionId)?.parent ?? null;
}

export function getSiblingsSessions(workspaceRoot: string, sessionId: string): SessionMetadata[] {
  const sessions = listSessions(workspaceRoot);
  return siblingsOf(findSession(sessionId, sessions), sessions);
}

/**
 * Stores the order of sub-sessions. Each session gets its index in the list as `siblingOrder`. An empty id leaves its
 * index unused.
 */
export async function updateSiblingOrder(workspaceRoot: string, orderedSessionIds: readonly string[]): Promise<void> {
  const changes = orderedSessionIds.map(async (id, siblingOrder) => {
    if (id) await updateStoredSession(workspaceRoot, id, (session) => void Object.assign(session, { siblingOrder }));
  });
  await Promise.all(changes);
}

// These functions change a session together with its sub-sessions. They return the number of changed sessions.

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

/** Returns the ids of the sub-sessions, followed by the session's own id. */
function getFamilyIds(workspaceRoot: string, sessionId: string): string[] {
  return [...getChildSessions(workspaceRoot, sessionId).map(({ id }) => id), sessionId];
}
