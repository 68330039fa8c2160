import type { StoredSession } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import {
  getSessionFilePath,
  loadNewestSession,
  pickSessionFields,
  readLongSessionHeader,
  readSessionHeader,
  sessionPersistenceQueue,
} from '@zorva-agent/shared/sessions';
import type { ManagedSession } from './managed-session.ts';
import { messageToStored } from './messages.ts';
import type { SessionRegistry } from './session-registry.ts';

/** Has the session written as it is now, once it has been quiet for a while. Never fails: the next save makes up for it. */
export function persistSession(session: ManagedSession): void {
  if (session.isDeleted) return;
  try {
    sessionPersistenceQueue.enqueue(toStoredSession(session));
  } catch (error) {
    console.error(`Failed to queue session ${session.id} for persistence:`, error);
    sessionPersistenceQueue.onFailure?.(session.id, error);
  }
}

/** A change holds for as long as the application runs, saved or not: the user has to hear when it would not outlive it. */
export function tellOfFailedSaves(registry: SessionRegistry): void {
  sessionPersistenceQueue.onFailure = (sessionId, error) => {
    const session = registry.get(sessionId);
    if (session) registry.sendEvent(session, { type: 'save_failed', error: reasonOf(error) });
  };
}

/** Resolves when what was persisted is in the session's file. */
export function flushSession({ id, workspace }: ManagedSession): Promise<void> {
  return sessionPersistenceQueue.flush(id, workspace.rootPath);
}

function toStoredSession(session: ManagedSession): StoredSession {
  const { id, workspace, messagesLoaded } = session;
  const stored = messagesLoaded ? withMessagesOf(session) : loadNewestSession(workspace.rootPath, id);
  if (!stored) throw new Error('Its conversation cannot be read');
  return {
    ...pickSessionFields({
      ...session,
      workspaceRootPath: workspace.rootPath,
      // Until the conversation is needed, only the file has them.
      enabledSourceSlugs: session.enabledSourceSlugs ?? stored.enabledSourceSlugs,
      // Changed in the file alone.
      pendingPlanExecution: stored.pendingPlanExecution,
    }),
    messages: stored.messages,
    tokenUsage: session.tokenUsage ?? stored.tokenUsage,
  };
}

function withMessagesOf(session: ManagedSession): Partial<StoredSession> & Pick<StoredSession, 'messages'> {
  const messages = session.messages.filter(({ role }) => role !== 'status').map(messageToStored);
  return {
    ...(sessionPersistenceQueue.unsavedCopy(session.id, session.workspace.rootPath) ?? readHeader(session)),
    messages,
  };
}

function readHeader({ id, workspace }: ManagedSession) {
  const file = getSessionFilePath(workspace.rootPath, id);
  return readSessionHeader(file) ?? readLongSessionHeader(file);
}
