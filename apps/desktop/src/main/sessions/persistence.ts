import type { SessionPersistentFields, StoredSession } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import {
  getSessionFilePath,
  loadNewestSession,
  pickSessionFields,
  readLongSessionHeader,
  readSessionHeader,
  sessionPersistenceQueue,
} from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { withStreamedText } from './answer-messages.ts';
import type { ManagedSession } from './managed-session.ts';
import { messageToStored } from './messages.ts';
import type { SessionRegistry } from './session-registry.ts';

const log = createLogger('session');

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

/** Writes a waiting save at once. Resolves when it is in the session's file. */
export function flushSession({ id, workspace }: ManagedSession): Promise<void> {
  return sessionPersistenceQueue.flush(id, workspace.rootPath);
}

function toStoredSession(session: ManagedSession): StoredSession {
  const { id, workspace, messagesLoaded } = session;
  if (!messagesLoaded) {
    const stored = loadNewestSession(workspace.rootPath, id);
    if (!stored) throw new Error(UNREADABLE_CONVERSATION);
    return { ...toStoredFields(session, stored), messages: stored.messages };
  }
  const stored = sessionPersistenceQueue.unsavedCopy(id, workspace.rootPath) ?? readHeader(session);
  return {
    ...toStoredFields(session, stored),
    /** Read only when the file is written. Otherwise each save would copy a long conversation. */
    get messages() {
      const messages = withStreamedText(session).filter(({ role }) => role !== 'status');
      return messages.map(messageToStored);
    },
  };
}

function toStoredFields(
  session: ManagedSession,
  stored: Partial<SessionPersistentFields & Pick<StoredSession, 'tokenUsage'>> | null,
): Omit<StoredSession, 'messages'> {
  return {
    ...pickSessionFields(session),
    // Only the file has them until the conversation is read.
    enabledSourceSlugs: session.enabledSourceSlugs ?? stored?.enabledSourceSlugs,
    // This one is changed only in the file.
    pendingPlanExecution: stored?.pendingPlanExecution,
    tokenUsage: session.tokenUsage ?? stored?.tokenUsage,
  };
}

function readHeader({ id, workspace }: ManagedSession) {
  const file = getSessionFilePath(workspace.rootPath, id);
  return readSessionHeader(file) ?? readLongSessionHeader(file);
}
