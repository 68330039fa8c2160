import { basename } from 'node:path';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { createMessage } from '../session/messages.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { persistSession } from '../storage/persistence.ts';
import { isSessionBeingViewed } from './read-state.ts';

const log = createLogger('session');

/**
 * Adds a notice to the conversation when a part of its file could not be read. The notice names the copy that was kept
 * of the file. The session is marked as unread, so that the list shows that something has happened.
 */
export function tellOfKeptFiles(registry: SessionRegistry): void {
  sessionPersistenceQueue.onDamagedFileKept = (sessionId, keptFile) => {
    const session = registry.get(sessionId);
    if (!session) return;
    addNotice(session, basename(keptFile)).catch((error: unknown) =>
      log.error(`Cannot tell that ${keptFile} was kept:`, error),
    );
  };
}

async function addNotice(session: ManagedSession, keptFile: string): Promise<void> {
  await ensureMessagesLoaded(session);
  const message = `このセッションのファイルに、読み取れない部分がありました。元のファイルは、セッションのフォルダに「${keptFile}」として残してあります。`;
  const notice = createMessage({ role: 'info', content: message }, session.messages.at(-1));
  session.messages.push(notice);
  session.hasUnread ||= !isSessionBeingViewed(session);
  persistSession(session);
  session.tell({ type: 'info', message, level: 'warning' }, notice);
  if (session.hasUnread) session.tell({ type: 'unread_changed', hasUnread: true });
}
