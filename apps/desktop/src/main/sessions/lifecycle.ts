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
import { interruptAnswer, keepStreamedText } from './conversation/agent-events.ts';
import { findMessage } from './session/answer-messages.ts';
import { keepChangesInSaves } from './storage/changes-by-others.ts';
import { loadSessionsFromDisk } from './conversation/loading.ts';
import { dropAgent, type ManagedSession } from './session/managed-session.ts';
import { persistSession, tellOfFailedSaves } from './storage/persistence.ts';
import type { SessionRegistry } from './session/session-registry.ts';

const log = createLogger('session');

/** How long agents may take to stop before they are ended. */
const STOP_LIMIT_MS = 1000;
/** How long an agent that was ended may take to hand over what it has said. */
const LAST_WORDS_LIMIT_MS = 4000;

/** Once, at the start. The registry is filled before the first wait; agents can be made when this has resolved. */
export async function startSessions(registry: SessionRegistry): Promise<void> {
  tellOfFailedSaves(registry);
  keepChangesInSaves(registry);
  try {
    migrateLegacyLlmConnectionsConfig();
    migrateOrphanedDefaultConnections();
  } finally {
    loadSessionsFromDisk(registry); // also when the configuration is damaged
  }
  startFolderList(registry.all().map(({ workingDirectory }) => workingDirectory));
  await migrateLegacyCredentials();
  await bindConnectionCredentials();
  await migrateSourceCredentials();
}

/**
 * At the end: no turn goes on, what the agents have said so far stays, and every session is on the disk. What waits to be
 * sent is sent after the next start.
 */
export async function endSessions(registry: SessionRegistry): Promise<void> {
  for (const session of registry.all()) {
    session.messageQueue = []; // these messages are marked in the conversation, and sent after the next start
    const { turn } = session;
    if (!turn) continue;
    // So is this one, if no agent has begun to answer it.
    const isSentAgain = findMessage(session, turn.outgoing)?.isQueued;
    // Without the notice, half an answer would look like a whole one after the next start.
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

/** From now on the turn changes nothing in the session. */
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
    session.agent?.forceAbort('user_stop');
    session.agent?.dispose();
  } catch (error) {
    log.error(`Failed to end the agent of session ${session.id}:`, error);
  }
}
