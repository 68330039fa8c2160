import { createLogger } from '@zorva-agent/shared/utils';
import { changedFields, type FieldChange } from '../../../shared/session-events.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { takeOverChanges } from './changes-by-others.ts';
import { flushSession, persistSession } from './persistence.ts';

const log = createLogger('session');

export async function changeStored(session: ManagedSession, fields: Partial<ManagedSession>): Promise<void> {
  takeOverChanges(session);
  Object.assign(session, fields);
  persistSession(session);
  await flushSession(session).catch(() => {}); // The failure is reported to the windows, and the next save tries again.
}

/**
 * Sets the fields that the event names, and `otherFields`. The event is sent after the save, because windows may then
 * read the session's file.
 */
export async function changeSession(
  session: ManagedSession,
  event: FieldChange,
  otherFields: Partial<ManagedSession> = {},
): Promise<void> {
  await changeStored(session, { ...changedFields(event), ...otherFields });
  session.tell(event);
}

/** Stores a text that a window has edited. No event is sent, because that window already shows the text. */
export function updateMessageContent(session: ManagedSession, messageId: string, content: string): void {
  const message = session.messages.find(({ id }) => id === messageId);
  if (!message) return log.warn(`Cannot update message: message ${messageId} not found in session ${session.id}`);
  message.content = content;
  persistSession(session);
  log.info(`Updated message ${messageId} content in session ${session.id}`);
}

/** Runs the work. The windows show the session as busy until the work has ended. */
export async function showAsyncOperation<Result>(
  session: ManagedSession,
  work: () => Promise<Result>,
): Promise<Result> {
  session.tell({ type: 'async_operation', isOngoing: true });
  try {
    return await work();
  } finally {
    session.tell({ type: 'async_operation', isOngoing: false });
  }
}
