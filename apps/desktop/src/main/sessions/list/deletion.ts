import { setTimeout as sleep } from 'node:timers/promises';
import { deleteStoredConversation } from '@zorva-agent/shared/agent';
import * as storage from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { endShells } from '../conversation/background-calls.ts';
import { ensureMessagesLoaded, loadAddedSession } from '../conversation/loading.ts';
import { dropAgent, type ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { drafts } from '../storage/drafts.ts';
import { getFamily } from './families.ts';

const log = createLogger('session');

/** How long an agent may take to stop before its session's folder is deleted. */
const STOP_LIMIT_MS = 1000;

/** Deletes one session, but not its sub-sessions. */
export async function deleteSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  await endForGood(registry, session);
  const isDeleted = deleteFolder(session);
  registry.sendToWorkspace(session.workspace.id, { type: 'session_deleted', sessionId: session.id });
  if (!isDeleted) throw new Error('セッションのファイルの一部を削除できませんでした。');
}

/** Removes a session whose folder was deleted or moved away outside this application, until the folder returns. */
export async function forgetDeletedSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  const { id, workspace } = session;
  await endSession(registry, session);
  registry.sendToWorkspace(workspace.id, { type: 'session_deleted', sessionId: id, isFolderMissing: true });
  registry.keepMissing(session);
  loadAddedSession(registry, workspace.id, id); // The folder may have returned in the meantime.
}

/** Deletes a session with its sub-sessions. Returns how many folders were deleted. */
export async function deleteSessionCascade(
  registry: SessionRegistry,
  session: ManagedSession,
): Promise<{ count: number }> {
  const family = getFamily(registry, session);
  await Promise.all(family.map((member) => endForGood(registry, member)));
  const count = family.filter(deleteFolder).length;
  registry.sendToWorkspace(session.workspace.id, { type: 'session_deleted_cascade', sessionId: session.id, count });
  return { count };
}

/** Ends the session, and deletes what the runtime has stored of it. Never throws. */
async function endForGood(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  const conversationId = session.agent?.getSessionId() ?? session.sdkSessionId;
  await endSession(registry, session);
  // Keeps the runtime's conversation if another session uses it too, as in a copied workspace.
  if (!conversationId || registry.all().some(({ sdkSessionId }) => sdkSessionId === conversationId)) return;
  try {
    deleteStoredConversation(conversationId);
  } catch (error) {
    log.error(`The runtime's conversation of session ${session.id} stays:`, error);
  }
}

/** Ends everything that runs for the session. Never throws, so that its folder is deleted in any case. */
async function endSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  // Marks the session as deleted first. Code that is waiting for a promise checks this mark when it continues.
  registry.remove(session.id);
  const { turn, agent } = session;
  if (turn) turn.stopRequested = true;
  session.turn = null;
  session.messageQueue = [];
  const report = (error: unknown) => log.error(`Not all of session ${session.id} could be ended:`, error);
  await Promise.race([agent?.abort('user_stop'), sleep(STOP_LIMIT_MS)]).catch(report);
  dropAgent(session);
  await ensureMessagesLoaded(session).catch(report); // The messages tell which commands still run.
  endShells(session);
}

function deleteFolder({ id, workspace }: ManagedSession): boolean {
  drafts.forgetSession(id);
  return storage.deleteSession(workspace.rootPath, id);
}
