/*
 * Keeps a session's pending plan in the stored session, so that it does not depend on memory. A
 * plan is set as waiting, released when the compaction ends, and finally cleared. Changes go
 * through `updateStoredSession`, and reads through `loadNewestSession`.
 */
import type { PendingPlanExecution } from '@zorva-agent/core';
import { loadNewestSession, updateStoredSession } from './persistence-queue.ts';

/** Stores an accepted plan, which runs after the conversation has been compacted. */
export async function setPendingPlanExecution(
  workspaceRoot: string,
  sessionId: string,
  planPath: string,
): Promise<void> {
  await updateStoredSession(workspaceRoot, sessionId, (session) => {
    // Replaces an earlier plan, if there is one.
    session.pendingPlanExecution = { planPath, awaitingCompaction: true };
  });
}

export async function markCompactionComplete(workspaceRoot: string, sessionId: string): Promise<void> {
  // Without a plan, the session is not written at all.
  if (!getPendingPlanExecution(workspaceRoot, sessionId)) return;
  await updateStoredSession(workspaceRoot, sessionId, (session) => {
    const plan = session.pendingPlanExecution;
    // Checks again, because the plan may have been cleared since the first look.
    if (plan) session.pendingPlanExecution = { ...plan, awaitingCompaction: false };
  });
}

export async function clearPendingPlanExecution(workspaceRoot: string, sessionId: string): Promise<void> {
  await updateStoredSession(workspaceRoot, sessionId, (session) => {
    session.pendingPlanExecution = undefined;
  });
}

export function getPendingPlanExecution(workspaceRoot: string, sessionId: string): PendingPlanExecution | null {
  // Null means that either the session or its plan is absent.
  return loadNewestSession(workspaceRoot, sessionId)?.pendingPlanExecution ?? null;
}
