import { setTimeout as sleep } from 'node:timers/promises';
import type { SessionPersistentFields, StoredMessage, StoredSession } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import {
  findSessionHeader,
  getSessionFilePath,
  loadSession,
  pickSessionFields,
  sessionPersistenceQueue,
} from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { withStreamedText } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { messageToStored } from '../session/messages.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { drafts } from './drafts.ts';

const log = createLogger('session');

const RETRY_MS = 5000;

export const UNREADABLE_CONVERSATION = 'セッションのファイルから会話を読み取れません。';

/** Saves the session within half a second. Never throws: after a failure, the next save writes everything. */
export function persistSession(session: ManagedSession): void {
  if (session.isDeleted) return;
  try {
    sessionPersistenceQueue.enqueue(toStoredSession(session));
  } catch (error) {
    log.error(`Failed to queue session ${session.id} for persistence:`, error);
    sessionPersistenceQueue.onFailure?.(session.id, error);
  }
}

/** Whether a save is waiting. False while the session is being written. */
export function isSaveWaiting({ id, workspace }: ManagedSession): boolean {
  return sessionPersistenceQueue.hasPending(id, workspace.rootPath);
}

/**
 * Tells the windows when a save fails. The user has to know, because unsaved changes are lost when the application
 * ends.
 */
export function tellOfFailedSaves(registry: SessionRegistry): void {
  const tell = (subject: 'session' | 'draft') => (sessionId: string, error: unknown) =>
    registry.get(sessionId)?.tell({ type: 'save_failed', subject, error: reasonOf(error) });
  sessionPersistenceQueue.onFailure = tell('session');
  drafts.onFailure = tell('draft');
}

/** Resolves when the session has been saved. After a failure it tries again. */
export async function untilSaved(session: ManagedSession): Promise<void> {
  while (!session.isDeleted) {
    try {
      return await flushSession(session);
    } catch {
      await sleep(RETRY_MS, undefined, { ref: false });
    }
  }
}

/** Whether the session has unsaved changes, or a running turn that will soon cause some. */
export function isAheadOfFile({ id, workspace, turn }: ManagedSession): boolean {
  return Boolean(turn || sessionPersistenceQueue.unsavedCopy(id, workspace.rootPath));
}

/** Runs a waiting save at once. Rejects when the file cannot be written. */
export function flushSession({ id, workspace }: ManagedSession): Promise<void> {
  return sessionPersistenceQueue.flush(id, workspace.rootPath);
}

export function toStoredSession(session: ManagedSession): StoredSession {
  const { id, workspace } = session;
  const stored = sessionPersistenceQueue.unsavedCopy(id, workspace.rootPath) ?? readHeader(session);
  if (!stored?.id && !session.messagesLoaded) throw new Error(UNREADABLE_CONVERSATION);
  return {
    ...toStoredFields(session, stored),
    /**
     * A getter, so that the messages are copied only when the file is written. Several requested saves are written as
     * one.
     */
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
    // A connection that is missing here may exist on another computer that shares the folder, so it is kept.
    llmConnection,
    connectionLocked,
    // Until the conversation is loaded, only the file has this field.
    enabledSourceSlugs: session.enabledSourceSlugs ?? stored?.enabledSourceSlugs,
    // This field is changed only in the file, never in memory.
    pendingPlanExecution: stored?.pendingPlanExecution,
    tokenUsage: session.tokenUsage ?? stored?.tokenUsage,
  };
}

function readMessages({ id, workspace }: ManagedSession): StoredMessage[] {
  const stored = loadSession(workspace.rootPath, id);
  // Throws if the file cannot be read. If the conversation were empty instead, the next save would delete the stored
  // one.
  if (!stored) throw new Error(UNREADABLE_CONVERSATION);
  return stored.messages;
}

export function readHeader({ id, workspace }: ManagedSession) {
  return findSessionHeader(getSessionFilePath(workspace.rootPath, id));
}
