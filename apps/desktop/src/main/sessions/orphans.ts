import { extractLabelId, hasLabel } from '@zorva-agent/shared/labels';
import type { SessionManager } from './session-manager.ts';

// Sessions with a label that was deleted from the configuration. They are changed through the manager, not in their
// files, because a running session would write the old value back.

/** Removes the labels from all sessions. Returns the total number of removed labels. */
export async function stripLabelFromSessions(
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
