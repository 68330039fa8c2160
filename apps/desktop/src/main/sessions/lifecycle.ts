import { setTimeout as sleep } from 'node:timers/promises';
import { migrateSourceCredentials } from '@zorva-agent/shared/auth';
import {
  bindConnectionCredentials,
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '@zorva-agent/shared/config';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { startFolderList } from '../chosen-folders.ts';
import { runHooksAfterSaves, type AutomationOf } from './automation/automation.ts';
import { interruptAnswer, keepStreamedText } from './conversation/agent-events.ts';
import { loadSessionsFromDisk } from './conversation/loading.ts';
import { tellOfKeptFiles } from './list/kept-files.ts';
import { findMessage } from './session/answer-messages.ts';
import { dropAgent, type ManagedSession } from './session/managed-session.ts';
import type { SessionRegistry } from './session/session-registry.ts';
import { keepChangesInSaves, takeOverChanges } from './storage/changes-by-others.ts';
import { persistSession, tellOfFailedSaves } from './storage/persistence.ts';

const log = createLogger('session');

/** How long agents may take to stop before they are disposed of. */
const STOP_LIMIT_MS = 1000;
/** How long a disposed agent may take to report its last text. */
const LAST_WORDS_LIMIT_MS = 4000;

/**
 * Loads the sessions when the application starts, and brings the stored configuration up to date. The sessions can be
 * listed as soon as the call returns. Agents can be created when its promise has resolved.
 */
export async function startSessions(registry: SessionRegistry, automationOf: AutomationOf): Promise<void> {
  tellOfFailedSaves(registry);
  keepChangesInSaves(registry);
  tellOfKeptFiles(registry);
  runHooksAfterSaves(registry, automationOf);
  try {
    migrateLegacyLlmConnectionsConfig();
    migrateOrphanedDefaultConnections();
  } finally {
    loadSessionsFromDisk(registry); // runs even if the configuration is damaged
  }
  startFolderList(registry.all().map(({ workingDirectory }) => workingDirectory));
  await migrateLegacyCredentials();
  await bindConnectionCredentials();
  await migrateSourceCredentials();
}

/**
 * Called when the application ends. Stops all turns, keeps the texts that the agents have written so far, and saves
 * every session. Waiting messages are sent after the next start.
 */
export async function endSessions(registry: SessionRegistry): Promise<void> {
  for (const session of registry.all()) {
    // The waiting messages are not lost. They are marked with `isQueued` in the conversation, so the next start finds
    // and sends them.
    session.messageQueue = [];
    const { turn } = session;
    if (!turn) continue;
    // If no agent has begun to answer the current message, the next start sends this message again.
    const isSentAgain = findMessage(session, turn.outgoing)?.isQueued;
    // Adds the notice that the answer was interrupted. Without the notice, the unfinished answer would look complete
    // after the next start.
    if (!isSentAgain && turn.isAgentWorking) interruptAnswer(session);
    turn.end('user_stop');
    if (isSentAgain) leaveTurn(session);
  }
  await waitWhile(() => registry.all().some(({ turn }) => turn), STOP_LIMIT_MS);
  const speaking = () => registry.all().filter(({ turn }) => turn?.agent);
  speaking().forEach(dropAgent);
  await waitWhile(() => speaking().length > 0, LAST_WORDS_LIMIT_MS);
  registry.all().forEach(endSession);
  await sessionPersistenceQueue.flushAll();
}

async function waitWhile(holds: () => boolean, limitMs: number): Promise<void> {
  const limit = Date.now() + limitMs;
  while (holds() && Date.now() < limit) await sleep(20);
}

/** Detaches the turn from the session, so that its later events are ignored. */
function leaveTurn(session: ManagedSession): void {
  if (!session.turn) return;
  session.turn.stopRequested = true;
  keepStreamedText(session);
  session.turn = null;
  persistSession(session);
}

function endSession(session: ManagedSession): void {
  leaveTurn(session);
  try {
    // Another program may have replaced the file with an older one. A session whose messages were never loaded has
    // nothing to add to its file.
    if (session.messagesLoaded) takeOverChanges(session);
    session.agent?.forceAbort('user_stop');
    dropAgent(session);
  } catch (error) {
    log.error(`Failed to end the agent of session ${session.id}:`, error);
  }
}
