import { setTimeout as sleep } from 'node:timers/promises';
import type { SessionPersistentFields, StoredMessage, StoredSession } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import {
  getSessionFilePath,
  loadSession,
  pickSessionFields,
  readLongSessionHeader,
  readSessionHeader,
  sessionPersistenceQueue,
} from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { withStreamedText } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { messageToStored } from '../session/messages.ts';
import type { SessionRegistry } from '../session/session-registry.ts';

const log = createLogger('session');

const RETRY_MS = 5000;

export const UNREADABLE_CONVERSATION = 'セッションのファイルから会話を読み取れません。';

/** Has the session written within half a second. Never fails: what one save misses, the next one writes. */
export function persistSession(session: ManagedSession): void {
  if (session.isDeleted) return;
  try {
    sessionPersistenceQueue.enqueue(toStoredSession(session));
  } catch (error) {
    log.error(`Failed to queue session ${session.id} for persistence:`, error);
    sessionPersistenceQueue.onFailure?.(session.id, error);
  }
}

/** False also while the session is being written. */
export function isSaveWaiting({ id, workspace }: ManagedSession): boolean {
  return sessionPersistenceQueue.hasPending(id, workspace.rootPath);
}

/** A change that cannot be saved holds until the application ends, and is lost then. The user has to know. */
export function tellOfFailedSaves(registry: SessionRegistry): void {
  sessionPersistenceQueue.onFailure = (sessionId, error) => {
    const session = registry.get(sessionId);
    session?.tell({ type: 'save_failed', error: reasonOf(error) });
  };
}

/** Resolves when the session is in its file, however long the disk refuses it. */
export async function untilSaved(session: ManagedSession): Promise<void> {
  while (!session.isDeleted) {
    try {
      return await flushSession(session);
    } catch {
      await sleep(RETRY_MS, undefined, { ref: false });
    }
  }
}

/** The session has changes that are not in its file yet, or will soon have some. */
export function isAheadOfFile({ id, workspace, turn }: ManagedSession): boolean {
  return Boolean(turn || sessionPersistenceQueue.unsavedCopy(id, workspace.rootPath));
}

/** Writes a waiting save at once. Resolves when it is in the session's file, and fails when it cannot be written now. */
export function flushSession({ id, workspace }: ManagedSession): Promise<void> {
  return sessionPersistenceQueue.flush(id, workspace.rootPath);
}

export function toStoredSession(session: ManagedSession): StoredSession {
  const { id, workspace } = session;
  const stored = sessionPersistenceQueue.unsavedCopy(id, workspace.rootPath) ?? readHeader(session);
  if (!stored && !session.messagesLoaded) throw new Error(UNREADABLE_CONVERSATION);
  return {
    ...toStoredFields(session, stored),
    /** Read only when the file is written. Otherwise each save would copy a long conversation. */
    get messages() {
      if (!session.messagesLoaded) return readMessages(session);
      const messages = withStreamedText(session).filter(({ role }) => role !== 'status');
      return messages.map(messageToStored);
    },
  };
}

function toStoredFields(
  session: ManagedSession,
  stored: Partial<SessionPersistentFields & Pick<StoredSession, 'tokenUsage'>> | null,
): Omit<StoredSession, 'messages'> {
  const { llmConnection, connectionLocked } = session.llmConnection ? session : (stored ?? session);
  return {
    ...pickSessionFields(session),
    // One that is missing here may exist on another computer that shares the folder.
    llmConnection,
    connectionLocked,
    // Only the file has them until the conversation is read.
    enabledSourceSlugs: session.enabledSourceSlugs ?? stored?.enabledSourceSlugs,
    // This one is changed only in the file.
    pendingPlanExecution: stored?.pendingPlanExecution,
    tokenUsage: session.tokenUsage ?? stored?.tokenUsage,
  };
}

function readMessages({ id, workspace }: ManagedSession): StoredMessage[] {
  const stored = loadSession(workspace.rootPath, id);
  // If it counted as empty, the file would be emptied.
  if (!stored) throw new Error(UNREADABLE_CONVERSATION);
  return stored.messages;
}

export function readHeader({ id, workspace }: ManagedSession) {
  const file = getSessionFilePath(workspace.rootPath, id);
  return readSessionHeader(file) ?? readLongSessionHeader(file);
}
