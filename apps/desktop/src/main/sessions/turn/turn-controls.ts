import type { PermissionMode, ThinkingLevel } from '@zorva-agent/core';
import type { ManagedSession } from '../session/managed-session.ts';
import { changeSession } from '../storage/session-changes.ts';

// Answers and settings of the user that also affect a running agent.

/** Returns false when the session has no agent, and so no open question. */
export function respondToPermission(
  { agent }: ManagedSession,
  requestId: string,
  isAllowed: boolean,
  isAlways: boolean,
): boolean {
  agent?.respondToPermission(requestId, isAllowed, isAlways);
  return agent !== null;
}

/** Takes effect with the next tool call, also in a running turn. */
export async function setSessionPermissionMode(session: ManagedSession, permissionMode: PermissionMode): Promise<void> {
  session.agent?.setPermissionMode(permissionMode);
  await changeSession(session, { type: 'permission_mode_changed', permissionMode });
}

/** Takes effect with the next turn. */
export async function setSessionThinkingLevel(session: ManagedSession, thinkingLevel: ThinkingLevel): Promise<void> {
  session.agent?.setThinkingLevel(thinkingLevel);
  await changeSession(session, { type: 'thinking_level_changed', thinkingLevel });
}
