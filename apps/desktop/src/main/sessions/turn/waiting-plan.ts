import { isRuntimeCommand } from '@zorva-agent/shared/agent';
import { planExecutionMessage } from '@zorva-agent/shared/mentions';
import {
  clearPendingPlanExecution,
  getPendingPlanExecution,
  setPendingPlanExecution,
} from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import type { OutgoingMessage } from '../session/running-turn.ts';

const log = createLogger('session');

/** Stores an accepted plan, which is carried out after the next compaction. */
export function acceptPlan(session: ManagedSession, planPath: string): Promise<void> {
  session.hasAcceptedPlan = true;
  return setPendingPlanExecution(session.workspace.rootPath, session.id, planPath);
}

/**
 * Called at the end of a turn. If the turn has run a command such as "/compact", the waiting plan is removed. If the
 * conversation was compacted, returns the message that tells the agent to carry out the plan.
 */
export function takeWaitingPlan(
  session: ManagedSession,
  answered: OutgoingMessage,
): Omit<OutgoingMessage, 'messageId'> | null {
  const { id, workspace, messageQueue, hasAcceptedPlan } = session;
  if (!isRuntimeCommand(answered.text) || isRuntimeCommand(messageQueue[0]?.text ?? '')) return null;
  const plan = getPendingPlanExecution(workspace.rootPath, id);
  if (!plan) return null;
  session.hasAcceptedPlan = false;
  clearPendingPlanExecution(workspace.rootPath, id).catch((error: unknown) =>
    log.error(`Cannot drop the waiting plan of session ${id}:`, error),
  );
  // Without `hasAcceptedPlan`, the plan is left over from before a crash and belongs to an earlier compaction.
  if (plan.awaitingCompaction || !hasAcceptedPlan) return null;
  const { text, badges } = planExecutionMessage(plan.planPath);
  return { text, options: { badges } };
}
