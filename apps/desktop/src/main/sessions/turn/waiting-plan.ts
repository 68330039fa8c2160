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

/** Lets the plan wait for the compaction that is asked for next. */
export function acceptPlan(session: ManagedSession, planPath: string): Promise<void> {
  session.hasAcceptedPlan = true;
  return setPendingPlanExecution(session.workspace.rootPath, session.id, planPath);
}

/**
 * For the end of a turn. An accepted plan waits for one compaction only. Returns the message that runs the plan, if that
 * compaction has succeeded.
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
  // A plan that was accepted before a crash has waited for an earlier compaction.
  if (plan.awaitingCompaction || !hasAcceptedPlan) return null;
  const { text, badges } = planExecutionMessage(plan.planPath);
  return { text, options: { badges } };
}
