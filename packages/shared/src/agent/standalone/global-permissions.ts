import type { BasePermissionRequest } from '@zorva-agent/core';
import { firstFreeName } from '../../utils/index.ts';

// Asks the user for permission when the caller has no agent. Tool calls of a session do not use this.

type PermissionHandler = (request: BasePermissionRequest) => void;

let handler: PermissionHandler | null = null;
const waiting = new Map<string, (isAllowed: boolean) => void>();
/**
 * All request ids so far. An id contains the time in milliseconds, so two questions could otherwise get the same id and
 * share an answer.
 */
const askedIds = new Set<string>();

/**
 * Sets the function that asks the user. The process has only one. The user's answer is passed to
 * `resolveGlobalPermission`.
 */
export function setGlobalPermissionHandler(next: PermissionHandler | null): void {
  handler = next;
}

/** Resolves to false if there is no handler. */
export function requestToolPermission(toolName: string, command: string, description: string): Promise<boolean> {
  return new Promise((answer) => {
    if (!handler) return answer(false);
    const requestId = firstFreeName(`perm-${toolName}-${Date.now()}`, (id) => askedIds.has(id));
    askedIds.add(requestId);
    waiting.set(requestId, answer);
    handler({ requestId, toolName, command, description });
  });
}

/** Ignored if the question is already settled. */
export function resolveGlobalPermission(requestId: string, isAllowed: boolean): void {
  waiting.get(requestId)?.(isAllowed);
  waiting.delete(requestId);
}

/** Removes the open questions. Their promises never resolve. */
export function clearGlobalPermissions(): void {
  waiting.clear();
}
