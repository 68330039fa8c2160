import { isRuntimeCommand } from '@zorva-agent/shared/agent';
import { planExecutionMessage } from '@zorva-agent/shared/mentions';
import { clearPendingPlanExecution, getPendingPlanExecution } from '@zorva-agent/shared/sessions';
import type { ManagedSession, OutgoingMessage } from './managed-session.ts';

/**
 * For the end of a turn. An accepted plan waits for one compaction, and no longer: answers the message that runs it
 * when that compaction has succeeded.
 */
export function takeWaitingPlan(
  { id, workspace, messageQueue }: ManagedSession,
  answered: OutgoingMessage,
): Omit<OutgoingMessage, 'messageId'> | null {
  if (!isRuntimeCommand(answered.text) || isRuntimeCommand(messageQueue[0]?.text ?? '')) return null;
  const plan = getPendingPlanExecution(workspace.rootPath, id);
  if (!plan) return null;
  clearPendingPlanExecution(workspace.rootPath, id).catch((error: unknown) =>
    console.error(`Cannot drop the waiting plan of session ${id}:`, error),
  );
  if (plan.awaitingCompaction) return null;
  const { text, badges } = planExecutionMessage(plan.planPath);
  return { text, options: { badges } };
}
