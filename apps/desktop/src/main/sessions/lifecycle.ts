import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '@zorva-agent/shared/config';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { setTimeout as sleep } from 'node:timers/promises';
import { loadSessions } from './loading.ts';
import type { ManagedSession } from './managed-session.ts';
import { persistSession, tellOfFailedSaves } from './persistence.ts';
import { RunningTurn } from './running-turn.ts';
import type { SessionRegistry } from './session-registry.ts';

/** How long agents may take to stop before they are ended. */
const STOP_LIMIT_MS = 1000;

/** Once, at the start. The registry is filled before the first wait; agents can be made when this has resolved. */
export async function startSessions(registry: SessionRegistry): Promise<void> {
  tellOfFailedSaves(registry);
  try {
    migrateLegacyLlmConnectionsConfig();
    migrateOrphanedDefaultConnections();
  } finally {
    loadSessions(registry); // whatever is wrong with the configuration, people find their sessions
  }
  await migrateLegacyCredentials();
}

/**
 * At the end: no turn goes on, what the agents have said so far stays, and every session is on the disk. What waits to be
 * sent is sent after the next start.
 */
export async function endSessions(registry: SessionRegistry): Promise<void> {
  for (const session of registry.all()) {
    session.messageQueue = []; // it is marked in the conversation
    if (session.turn instanceof RunningTurn) session.turn.end('user_stop');
  }
  const isRunning = ({ turn }: ManagedSession) => turn instanceof RunningTurn;
  const limit = Date.now() + STOP_LIMIT_MS;
  while (registry.all().some(isRunning) && Date.now() < limit) await sleep(20);
  registry.all().forEach(endSession);
  registry.dispose();
  await sessionPersistenceQueue.flushAll();
}

function endSession(session: ManagedSession): void {
  if (session.turn) {
    session.turn.isStopRequested = true;
    session.turn = null;
    persistSession(session);
  }
  try {
    session.agent?.forceAbort('user_stop');
    session.agent?.dispose();
  } catch (error) {
    console.error(`Failed to end the agent of session ${session.id}:`, error);
  }
}
