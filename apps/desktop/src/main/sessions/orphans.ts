import type { Workspace } from '@zorva-agent/core';
import { extractLabelId, hasLabel } from '@zorva-agent/shared/labels';
import { listStatuses } from '@zorva-agent/shared/statuses';
import type { SessionManager } from './session-manager.ts';

// Sessions whose label or status has left the configuration. They are changed through the manager and not in their
// files: a session that is working would write the old value back.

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

/** After a status was deleted, or all were reset. Answers how many sessions went back to "todo". */
export async function migrateSessionsFromDeletedStatus(
  sessions: SessionManager,
  workspace: Workspace,
): Promise<number> {
  const statusIds = new Set(listStatuses(workspace.rootPath).map(({ id }) => id));
  const orphans = sessions
    .getSessions(workspace.id)
    .filter(({ sessionStatus }) => sessionStatus && !statusIds.has(sessionStatus));
  await Promise.all(orphans.map(({ id }) => sessions.runCommand(id, { type: 'setSessionStatus', state: 'todo' })));
  return orphans.length;
}
