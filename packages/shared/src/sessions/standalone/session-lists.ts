/*
 * Lists a workspace's sessions by archive state, flag or status category, and builds two actions
 * on these lists: removing old archived sessions and finding the session to continue with. The
 * lists all start from `listSessions` and keep its order. The completed and inbox lists differ
 * only in the category they ask for.
 */
import type { SessionMetadata, SessionPersistentFields, StatusConfig } from '@zorva-agent/core';
import { getStatusCategory, loadStatusConfig, validateSessionStatus } from '../../statuses/index.ts';
import { pickSessionFields } from '../header.ts';
import { listSessions } from '../session-list.ts';
import { createSession, deleteSession } from './storage.ts';

export function listActiveSessions(workspaceRoot: string): SessionMetadata[] {
  return listSessions(workspaceRoot).filter(({ isArchived }) => !isArchived);
}

export function listArchivedSessions(workspaceRoot: string): SessionMetadata[] {
  return listSessions(workspaceRoot).filter(({ isArchived }) => isArchived);
}

export function listFlaggedSessions(workspaceRoot: string): SessionMetadata[] {
  return listActiveSessions(workspaceRoot).filter(({ isFlagged }) => isFlagged);
}

export function listCompletedSessions(workspaceRoot: string): SessionMetadata[] {
  return listActiveSessionsOf(workspaceRoot, 'closed');
}

export function listInboxSessions(workspaceRoot: string): SessionMetadata[] {
  return listActiveSessionsOf(workspaceRoot, 'open');
}

/** Deletes sessions that were archived more than `retentionDays` ago. Returns their number. */
export function deleteOldArchivedSessions(workspaceRoot: string, retentionDays: number): number {
  // The comparison with this limit is strict: with 30 days, a session archived exactly 30 days ago
  // is kept.
  const oldestKept = Date.now() - retentionDays * 86_400_000;
  // The second filter does the deleting. `deleteSession` returns false if it fails, so only
  // successful deletions are counted.
  return listArchivedSessions(workspaceRoot)
    .filter(({ archivedAt, lastUsedAt }) => (archivedAt ?? lastUsedAt) < oldestKept)
    .filter(({ id }) => deleteSession(workspaceRoot, id)).length;
}

/** Returns the active session that was written last, or creates one. */
export async function getOrCreateLatestSession(workspaceRoot: string): Promise<SessionPersistentFields> {
  // Relies on `listSessions` putting the session written last at the front.
  const [latest] = listActiveSessions(workspaceRoot);
  return latest ? pickSessionFields(latest) : createSession(workspaceRoot);
}

function listActiveSessionsOf(workspaceRoot: string, category: StatusConfig['category']): SessionMetadata[] {
  // Loaded once, so that all sessions are judged by the same statuses. A stored status is
  // validated before its category is looked up, because the workspace may no longer have it.
  const statuses = loadStatusConfig(workspaceRoot);
  return listActiveSessions(workspaceRoot).filter(
    ({ sessionStatus }) =>
      getStatusCategory(workspaceRoot, validateSessionStatus(workspaceRoot, sessionStatus, statuses), statuses) ===
      category,
  );
}
