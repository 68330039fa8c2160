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
 * An accepted plan waits until the command "/compact" has shortened the conversation. Call this at the end of each
 * turn. If the turn has run such a command, removes the waiting plan and returns the message that tells the agent to
 * carry it out. Returns null if no plan can be carried out.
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
  // Without `hasAcceptedPlan`, the plan was accepted before a crash of the application, and is not carried out any
  // more.
  if (plan.awaitingCompaction || !hasAcceptedPlan) return null;
  const { text, badges } = planExecutionMessage(plan.planPath);
  return { text, options: { badges } };
}
