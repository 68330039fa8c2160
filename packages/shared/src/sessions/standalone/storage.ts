import type { SessionPersistentFields } from '@zorva-agent/core';
import { createLogger, keepDamagedFile } from '../../utils/index.ts';
import { ensureSessionDir, getSessionFilePath, removeSessionDir } from '../folders.ts';
import { noTokensUsed, pickSessionFields } from '../header.ts';
import { generateSessionId, validateSessionId } from '../ids.ts';
import { loadNewestSession, saveSession, sessionPersistenceQueue, updateStoredSession } from '../persistence-queue.ts';

const log = createLogger('sessions');

// Creates, changes and deletes single sessions. The functions that change a session do nothing if it does not exist.

export type NewSessionFields = Omit<SessionPersistentFields, 'id' | 'workspaceRootPath' | 'createdAt' | 'lastUsedAt'>;

/** Creates the session's folder before the first `await`, so that a call at the same time chooses another id. */
export async function createSession(
  workspaceRoot: string,
  fields: NewSessionFields = {},
  id = generateSessionId(workspaceRoot),
): Promise<SessionPersistentFields> {
  validateSessionId(id);
  ensureSessionDir(workspaceRoot, id);
  const now = Date.now();
  const session = pickSessionFields({
    ...fields,
    id,
    workspaceRootPath: workspaceRoot,
    createdAt: now,
    lastUsedAt: now,
  });
  await saveSession({ ...session, messages: [], tokenUsage: noTokensUsed() });
  return session;
}

/** Throws if the id is invalid. */
export async function getOrCreateSessionById(
  workspaceRoot: string,
  sessionId: string,
): Promise<SessionPersistentFields> {
  validateSessionId(sessionId);
  const session = loadNewestSession(workspaceRoot, sessionId);
  if (session) return pickSessionFields(session);
  keepDamagedFile(getSessionFilePath(workspaceRoot, sessionId), () => {
    throw new Error('It did not load');
  });
  return createSession(workspaceRoot, {}, sessionId);
}

/** Deletes the session's folder with its content. Returns false if that fails or the id is invalid. */
export function deleteSession(workspaceRoot: string, sessionId: string): boolean {
  try {
    validateSessionId(sessionId);
    // Cancels a waiting write, which would create the folder again.
    sessionPersistenceQueue.cancel(sessionId, workspaceRoot);
    removeSessionDir(workspaceRoot, sessionId);
    return true;
  } catch (error) {
    log.debug(`Failed to delete session "${sessionId}" in ${workspaceRoot}:`, error);
    return false;
  }
}

const settableFields = [
  'isFlagged',
  'name',
  'sessionStatus',
  'labels',
  'enabledSourceSlugs',
  'workingDirectory',
  'permissionMode',
  'llmConnection',
  'isArchived',
] as const;

const clearableFields = ['lastReadMessageId', 'hasUnread', 'sharedUrl', 'sharedId', 'model', 'archivedAt'] as const;

export type SessionMetadataUpdate = Partial<
  Pick<SessionPersistentFields, (typeof settableFields)[number] | (typeof clearableFields)[number]>
>;

/**
 * Sets the given fields. A field with the value undefined is cleared if it is in `clearableFields`, and ignored if it
 * is not.
 */
export async function updateSessionMetadata(
  workspaceRoot: string,
  sessionId: string,
  update: SessionMetadataUpdate,
): Promise<void> {
  const fields = [
    ...settableFields.filter((field) => update[field] !== undefined),
    ...clearableFields.filter((field) => field in update),
  ];
  const values = Object.fromEntries(fields.map((field) => [field, update[field]]));
  await updateStoredSession(workspaceRoot, sessionId, (session) => void Object.assign(session, values));
}

export function flagSession(workspaceRoot: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRoot, sessionId, { isFlagged: true });
}

export function unflagSession(workspaceRoot: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRoot, sessionId, { isFlagged: false });
}

export function setSessionStatus(workspaceRoot: string, sessionId: string, sessionStatus: string): Promise<void> {
  return updateSessionMetadata(workspaceRoot, sessionId, { sessionStatus });
}

export function setSessionLabels(workspaceRoot: string, sessionId: string, labels: string[]): Promise<void> {
  return updateSessionMetadata(workspaceRoot, sessionId, { labels });
}

export function archiveSession(workspaceRoot: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRoot, sessionId, { isArchived: true, archivedAt: Date.now() });
}

export function unarchiveSession(workspaceRoot: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(workspaceRoot, sessionId, { isArchived: false, archivedAt: undefined });
}

/** Stores the id by which the agent runtime finds its own copy of the conversation. */
export async function updateSessionSdkId(
  workspaceRoot: string,
  sessionId: string,
  sdkSessionId: string,
): Promise<void> {
  await updateStoredSession(workspaceRoot, sessionId, (session) => void Object.assign(session, { sdkSessionId }));
}

/** Deletes the messages. The next message then starts a new conversation with the agent. */
export async function clearSessionMessages(workspaceRoot: string, sessionId: string): Promise<void> {
  await updateStoredSession(workspaceRoot, sessionId, (session) => {
    session.messages = [];
    session.sdkSessionId = undefined;
    session.tokenUsage = noTokensUsed();
  });
}
