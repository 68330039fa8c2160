import { extractLabelId, hasLabel } from '@zorva-agent/shared/labels';
import type { SessionManager } from './session-manager.ts';

// Sessions whose label has left the configuration. They are changed through the manager and not in their files: a session
// that is working would write the old value back.

/** Returns, summed over the labels, how many sessions had each. */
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
