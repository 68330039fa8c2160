import type { PermissionMode, ThinkingLevel } from '@zorva-agent/core';
import type { ManagedSession } from '../session/managed-session.ts';
import { changeSession } from '../storage/session-changes.ts';

// What the user answers and sets while the agent works.

/** Returns whether there is an agent that could have asked. */
export function respondToPermission(
  { agent }: ManagedSession,
  requestId: string,
  isAllowed: boolean,
  isAlways: boolean,
): boolean {
  agent?.respondToPermission(requestId, isAllowed, isAlways);
  return agent !== null;
}

/** Holds for the next tool call of a running turn. */
export async function setSessionPermissionMode(session: ManagedSession, permissionMode: PermissionMode): Promise<void> {
  session.agent?.setPermissionMode(permissionMode);
  await changeSession(session, { type: 'permission_mode_changed', permissionMode });
}

/** From the next turn on. */
export async function setSessionThinkingLevel(session: ManagedSession, thinkingLevel: ThinkingLevel): Promise<void> {
  session.agent?.setThinkingLevel(thinkingLevel);
  await changeSession(session, { type: 'thinking_level_changed', thinkingLevel });
}
