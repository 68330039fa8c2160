import { createLogger } from '@zorva-agent/shared/utils';
import { changedFields, type EventContent } from '../../../shared/session-events.ts';
import { takeOverChanges } from './changes-by-others.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { flushSession, persistSession } from './persistence.ts';

const log = createLogger('session');

/** Changes a session, also on the disk. */
export async function changeStored(session: ManagedSession, fields: Partial<ManagedSession>): Promise<void> {
  takeOverChanges(session);
  Object.assign(session, fields);
  persistSession(session);
  await flushSession(session).catch(() => {}); // Windows have been told, and it is tried again.
}

/**
 * Sets what the event says, and the other fields that change with it. Then tells the windows. They must not hear of it
 * before it is saved, because they may read the session's file.
 */
export async function changeSession(
  session: ManagedSession,
  event: EventContent,
  otherFields: Partial<ManagedSession> = {},
): Promise<void> {
  await changeStored(session, { ...changedFields(event), ...otherFields });
  session.tell(event);
}

/** For a window that has edited the text in place. So no event is sent. */
export function updateMessageContent(session: ManagedSession, messageId: string, content: string): void {
  const message = session.messages.find(({ id }) => id === messageId);
  if (!message) return log.warn(`Cannot update message: message ${messageId} not found in session ${session.id}`);
  message.content = content;
  persistSession(session);
  log.info(`Updated message ${messageId} content in session ${session.id}`);
}

/** Windows show that something is going on with the session until the work has ended. */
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
