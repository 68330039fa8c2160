import { createLogger } from '@zorva-agent/shared/utils';
import { changedFields } from '../../shared/changed-fields.ts';
import type { EventContent } from '../../shared/session-events.ts';
import type { ManagedSession } from './managed-session.ts';
import { flushSession, persistSession } from './persistence.ts';
import type { SessionRegistry } from './session-registry.ts';

const log = createLogger('session');

/** Changes a session, also on the disk. */
export async function changeStored(session: ManagedSession, fields: Partial<ManagedSession>): Promise<void> {
  Object.assign(session, fields);
  persistSession(session);
  await flushSession(session);
}

/**
 * Sets what the event says, and what else changes with it. Then tells the windows of the session's workspace. Not before:
 * one may read the session's file on the event.
 */
export async function changeSession(
  registry: SessionRegistry,
  session: ManagedSession,
  event: EventContent,
  otherFields: Partial<ManagedSession> = {},
): Promise<void> {
  await changeStored(session, { ...changedFields(event), ...otherFields });
  sendUnlessDeleted(registry, session, event);
}

/** For a window that has edited the text in place: no event is sent, and a conversation that is not read yet stays so. */
export function updateMessageContent(session: ManagedSession, messageId: string, content: string): void {
  const message = session.messages.find(({ id }) => id === messageId);
  if (!message) return log.warn(`Cannot update message: message ${messageId} not found in session ${session.id}`);
  message.content = content;
  persistSession(session);
  log.info(`Updated message ${messageId} content in session ${session.id}`);
}

/** For events after a wait: a window would show a deleted session again. */
export function sendUnlessDeleted(registry: SessionRegistry, session: ManagedSession, event: EventContent): void {
  if (!session.isDeleted) registry.sendEvent(session, event);
}

/** Windows show that something is going on with the session until the work has ended. */
export async function showAsyncOperation<Result>(
  registry: SessionRegistry,
  session: ManagedSession,
  work: () => Promise<Result>,
): Promise<Result> {
  registry.sendEvent(session, { type: 'async_operation', isOngoing: true });
  try {
    return await work();
  } finally {
    sendUnlessDeleted(registry, session, { type: 'async_operation', isOngoing: false });
  }
}
