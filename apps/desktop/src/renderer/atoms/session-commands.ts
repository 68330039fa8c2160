import { reportFailure } from '@/lib/failure.ts';
import { getSessionTitle } from '@/lib/session-title.ts';
import { changedFields, eventOfCommand } from '../../shared/session-events.ts';
import type {
  ChangeCommand,
  CreateSessionOptions,
  PermissionMode,
  Session,
  SessionCommand,
  ThinkingLevel,
} from '../../shared/types.ts';
import { addSession, getSessionMeta, type SessionMeta, updateSessionById, windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

// These functions change a session in the page immediately, and then in the main process. If that fails, the change is
// undone, a toast shows the reason, and the promise resolves to false.

export const flagSession = (id: string) => changeSession(id, { type: 'flag' });
export const unflagSession = (id: string) => changeSession(id, { type: 'unflag' });
export const archiveSession = (id: string) => changeSession(id, { type: 'archive' });
export const unarchiveSession = (id: string) => changeSession(id, { type: 'unarchive' });
export const renameSession = (id: string, name: string) => changeSession(id, { type: 'rename', name });
export const setSessionStatus = (id: string, state: string) => changeSession(id, { type: 'setSessionStatus', state });
export const setSessionLabels = (id: string, labels: string[]) => changeSession(id, { type: 'setLabels', labels });
export const setSessionSources = (id: string, sourceSlugs: string[]) =>
  changeSession(id, { type: 'setSources', sourceSlugs });
export const setSessionConnection = (id: string, connectionSlug: string) =>
  changeSession(id, { type: 'setConnection', connectionSlug });
export const setSessionPermissionMode = (id: string, mode: PermissionMode) =>
  changeSession(id, { type: 'setPermissionMode', mode });
export const setWorkingDirectory = (id: string, dir: string) =>
  changeSession(id, { type: 'updateWorkingDirectory', dir });
export const setSessionThinkingLevel = (id: string, level: ThinkingLevel) =>
  changeSession(id, { type: 'setThinkingLevel', level });
export const markSessionUnread = (id: string) => changeSession(id, { type: 'markUnread' });

/**
 * Tells the main process which session the user is looking at, so that new answers in it are not marked as unread. The
 * id is empty if the user looks at no session.
 */
export function setActiveViewingSession(id: string): Promise<boolean> {
  const workspaceId = store.get(windowWorkspaceIdAtom) ?? '';
  return sendSessionCommand(id, { type: 'setActiveViewing', workspaceId }, { hasUnread: false });
}

/** Sets the model of a session. Null stands for the default model. */
export function setSessionModel(id: string, model: string | null, connectionSlug?: string): Promise<boolean> {
  const fields = {
    ...changedFields({ type: 'session_model_changed', model }),
    ...(connectionSlug && changedFields({ type: 'connection_changed', connectionSlug })),
  };
  const workspaceId = store.get(windowWorkspaceIdAtom) ?? '';
  return changeAtOnce(id, fields, () => window.appBridge.setSessionModel(id, workspaceId, model, connectionSlug));
}

function changeSession(id: string, command: ChangeCommand): Promise<boolean> {
  const fields = changedFields(eventOfCommand(command));
  return changeAtOnce(id, fields, () => window.appBridge.sessionCommand(id, command));
}

/** Sends a command that has no result. The page changes `fields` immediately, without waiting for the main process. */
export function sendSessionCommand(
  id: string,
  command: Exclude<SessionCommand, ChangeCommand>,
  fields: Partial<SessionMeta> = {},
): Promise<boolean> {
  return changeAtOnce(id, fields, () => window.appBridge.sessionCommand(id, command));
}

/** Stops the running turn. A silent stop adds no notice to the conversation. */
export function stopSession(id: string, isSilent = false): void {
  window.appBridge
    .cancelProcessing(id, isSilent)
    .catch((error: unknown) => reportFailure('停止できませんでした', error));
}

/** Creates a session. Rejects if this fails. */
export async function createSession(workspaceId: string, options?: CreateSessionOptions): Promise<Session> {
  const session = await window.appBridge.createSession(workspaceId, options);
  if (session.workspaceId === store.get(windowWorkspaceIdAtom)) addSession(session);
  return session;
}

/** Whether a session has no messages. Such a session has no name either, because the first message gives it one. */
export function isEmptySession(meta?: SessionMeta | null): boolean {
  return !meta?.lastFinalMessageId && !meta?.name;
}

/**
 * Deletes a session. Asks the user for confirmation first, unless the session is empty. Resolves to true if the session
 * was deleted.
 */
export async function deleteSession(id: string, skipConfirmation = false): Promise<boolean> {
  const meta = getSessionMeta(id);
  try {
    const mustAsk = !skipConfirmation && !isEmptySession(meta);
    if (mustAsk && !(await window.appBridge.showDeleteSessionConfirmation(getSessionTitle(meta ?? {})))) return false;
    await window.appBridge.deleteSession(id);
    return true;
  } catch (error) {
    reportFailure('セッションを削除できませんでした', error);
    return false;
  }
}

async function changeAtOnce(id: string, fields: Partial<SessionMeta>, send: () => Promise<unknown>): Promise<boolean> {
  const before: Record<string, unknown> = getSessionMeta(id) ?? {};
  updateSessionById(id, fields);
  try {
    await send();
    return true;
  } catch (error) {
    const now: Record<string, unknown> = getSessionMeta(id) ?? {};
    // Undoes the change, except in fields that have been changed again since.
    const untouched = Object.entries(fields).filter(([key, value]) => now[key] === value);
    updateSessionById(id, Object.fromEntries(untouched.map(([key]) => [key, before[key]])));
    reportFailure('セッションを変更できませんでした', error);
    return false;
  }
}
