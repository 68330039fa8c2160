import { extractLabelId, hasLabel } from '@zorva-agent/shared/labels';
import type { SessionManager } from './session-manager.ts';

// Removes deleted labels from sessions. This is done through the session manager and not in the sessions' files,
// because a running session would write the old labels back.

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
