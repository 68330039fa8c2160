import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { extractLabelId, hasLabel } from '@zorva-agent/shared/labels';
import { STATUS_CONFIG_FILE, validateSessionStatus } from '@zorva-agent/shared/statuses';
import { setSessionStatus } from './metadata.ts';
import type { SessionManager } from './session-manager.ts';
import type { SessionRegistry } from './session-registry.ts';

// Sessions whose label or status has left the configuration. They are changed in memory and not in their files:
// a session that is working would write the old value back.

/** Answers, summed over the labels, how many sessions had each. */
export async function stripLabelsFromSessions(
  sessions: SessionManager,
  workspaceId: string,
  labelIds: string[],
): Promise<number> {
  const counts = sessions.getSessions(workspaceId).map(async ({ id, labels = [] }) => {
    const count = labelIds.filter((labelId) => hasLabel(labels, labelId)).length;
    const kept = labels.filter((entry) => !labelIds.includes(extractLabelId(entry)));
    if (count > 0) await sessions.runCommand(id, { type: 'setLabels', labels: kept });
    return count;
  });
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);
}

/** After the status file has changed. One that is damaged or away does not say which statuses are gone. */
export async function migrateSessionsFromDeletedStatus(registry: SessionRegistry, rootPath: string): Promise<void> {
  if (!existsSync(join(rootPath, STATUS_CONFIG_FILE))) return;
  const sessions = registry.all().filter(({ workspace }) => workspace.rootPath === rootPath);
  const statusIds = new Set(sessions.map(({ sessionStatus }) => sessionStatus));
  const goneIds = [...statusIds].filter((id) => id && validateSessionStatus(rootPath, id) !== id);
  const orphans = sessions.filter(({ sessionStatus }) => goneIds.includes(sessionStatus));
  await Promise.all(orphans.map((session) => setSessionStatus(registry, session, 'todo')));
}
