import type { SessionPersistentFields } from '@zorva-agent/core';
import { createLogger, keepDamagedFile } from '../../utils/index.ts';
import { ensureSessionDir, getSessionFilePath, removeSessionDir } from '../folders.ts';
import { noTokensUsed, pickSessionFields } from '../header.ts';
import { generateSessionId, validateSessionId } from '../ids.ts';
import { loadNewestSession, saveSession, sessionPersistenceQueue, updateStoredSession } from '../persistence-queue.ts';

const log = createLogger('sessions');

// Creates, changes and deletes one session. A change of a session that does not exist does nothing.

export type NewSessionFields = Omit<SessionPersistentFields, 'id' | 'workspaceRootPath' | 'createdAt' | 'lastUsedAt'>;

/** The folder is there before the first wait: sessions that are made at the same time get different ids. */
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

/** Fails for what is no session id. */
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

/** Removes the session's folder and all that is in it. Returns false when that fails, and for what is no session id. */
export function deleteSession(workspaceRoot: string, sessionId: string): boolean {
  try {
    validateSessionId(sessionId);
    // A copy on its way to the disk would bring the folder back.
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

/** Sets the fields that the update names. One named without a value is cleared if it is clearable, else left alone. */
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

/** By this id the agent runtime finds the conversation again. */
export async function updateSessionSdkId(
  workspaceRoot: string,
  sessionId: string,
  sdkSessionId: string,
): Promise<void> {
  await updateStoredSession(workspaceRoot, sessionId, (session) => void Object.assign(session, { sdkSessionId }));
}

/** The next message begins a new conversation. */
export async function clearSessionMessages(workspaceRoot: string, sessionId: string): Promise<void> {
  await updateStoredSession(workspaceRoot, sessionId, (session) => {
    session.messages = [];
    session.sdkSessionId = undefined;
    session.tokenUsage = noTokensUsed();
  });
}
