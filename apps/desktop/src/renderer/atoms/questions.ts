import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { reportFailure } from '@/lib/failure.ts';
import type { PermissionRequest } from '../../shared/types.ts';
import { store } from './store.ts';

/** The permission requests of all sessions, the oldest first. */
export const pendingPermissionsAtom = atom<readonly PermissionRequest[]>([]);

/** The permission request that a session shows: its oldest one. */
export const pendingPermissionAtomFamily = atomFamily((sessionId: string) =>
  atom((get) => get(pendingPermissionsAtom).find((request) => request.sessionId === sessionId)),
);

/**
 * Adds a request unless the page already has it. The main process sends open requests again whenever a window opens the
 * session.
 */
export function queueQuestion(request: PermissionRequest): void {
  const queue = store.get(pendingPermissionsAtom);
  if (!queue.some(matches(request.sessionId, request.requestId)))
    store.set(pendingPermissionsAtom, [...queue, request]);
}

/** Removes a request, or all requests of the session if no request id is given. */
export function dropQuestions(sessionId: string, requestId?: string): void {
  const queue = store.get(pendingPermissionsAtom);
  const isDropped = matches(sessionId, requestId);
  const rest = queue.filter((request) => !isDropped(request));
  if (rest.length < queue.length) store.set(pendingPermissionsAtom, rest);
}

/** Sends the user's answer to the main process. If this fails, the request stays and the promise resolves to false. */
export async function respondToPermission(
  sessionId: string,
  requestId: string,
  isAllowed: boolean,
  isAlways: boolean,
): Promise<boolean> {
  try {
    await window.appBridge.respondToPermission(sessionId, requestId, isAllowed, isAlways);
  } catch (error) {
    reportFailure('回答を送信できませんでした', error);
    return false;
  }
  dropQuestions(sessionId, requestId);
  return true;
}

function matches(sessionId: string, requestId?: string) {
  return (request: PermissionRequest) =>
    request.sessionId === sessionId && (requestId === undefined || request.requestId === requestId);
}
