import type { BasePermissionRequest } from '@zorva-agent/core';
import { firstFreeName } from '../../utils/index.ts';

// Asks the user on behalf of a caller that has no agent. No tool call of a session comes this way.

type PermissionHandler = (request: BasePermissionRequest) => void;

let handler: PermissionHandler | null = null;
const waiting = new Map<string, (isAllowed: boolean) => void>();
/** Two questions may come in one millisecond, and the yes to one must never reach the other. */
const askedIds = new Set<string>();

/** One for the process. It answers through `resolveGlobalPermission`. */
export function setGlobalPermissionHandler(next: PermissionHandler | null): void {
  handler = next;
}

/** Without a handler the answer is no. */
export function requestToolPermission(toolName: string, command: string, description: string): Promise<boolean> {
  return new Promise((answer) => {
    if (!handler) return answer(false);
    const requestId = firstFreeName(`perm-${toolName}-${Date.now()}`, (id) => askedIds.has(id));
    askedIds.add(requestId);
    waiting.set(requestId, answer);
    handler({ requestId, toolName, command, description });
  });
}

/** An answer to a question that waits no more is ignored. */
export function resolveGlobalPermission(requestId: string, isAllowed: boolean): void {
  waiting.get(requestId)?.(isAllowed);
  waiting.delete(requestId);
}

/** Forgets the open questions. They get no answer. */
export function clearGlobalPermissions(): void {
  waiting.clear();
}
