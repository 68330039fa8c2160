import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '@zorva-agent/shared/config';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { loadSessions } from './loading.ts';
import type { ManagedSession } from './managed-session.ts';
import { persistSession } from './persistence.ts';
import type { SessionRegistry } from './session-registry.ts';

/** Once, at the start. The registry is filled before the first wait; agents can be made when this has resolved. */
export async function startSessions(registry: SessionRegistry): Promise<void> {
  try {
    migrateLegacyLlmConnectionsConfig();
    migrateOrphanedDefaultConnections();
  } finally {
    loadSessions(registry); // whatever is wrong with the configuration, people find their sessions
  }
  await migrateLegacyCredentials();
}

/** At the end: no turn goes on, and every session is on the disk. What waits to be sent is sent after the next start. */
export async function endSessions(registry: SessionRegistry): Promise<void> {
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
