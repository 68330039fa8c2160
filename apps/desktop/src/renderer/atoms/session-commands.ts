import { changedFields } from '@/event-processor/metadata.ts';
import { reportFailure } from '@/lib/failure.ts';
import type { CreateSessionOptions, Session, SessionCommand } from '../../shared/types.ts';
import { addSession, getSessionMeta, type SessionMeta, updateSessionById, windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

// Each change shows at once and resolves to whether it worked. One that fails is taken back, and says so in a toast.

export const flagSession = (id: string) => sendSessionCommand(id, { type: 'flag' });
export const unflagSession = (id: string) => sendSessionCommand(id, { type: 'unflag' });
export const archiveSession = (id: string) => sendSessionCommand(id, { type: 'archive' });
export const unarchiveSession = (id: string) => sendSessionCommand(id, { type: 'unarchive' });
export const markSessionUnread = (id: string) => sendSessionCommand(id, { type: 'markUnread' });
export const renameSession = (id: string, name: string) => sendSessionCommand(id, { type: 'rename', name });
export const setSessionStatus = (id: string, state: string) =>
  sendSessionCommand(id, { type: 'setSessionStatus', state });
export const setSessionLabels = (id: string, labels: string[]) => sendSessionCommand(id, { type: 'setLabels', labels });
export const setSessionSources = (id: string, sourceSlugs: string[]) =>
  sendSessionCommand(id, { type: 'setSources', sourceSlugs });
export const setSessionConnection = (id: string, connectionSlug: string) =>
  sendSessionCommand(id, { type: 'setConnection', connectionSlug });
export const setWorkingDirectory = (id: string, dir: string) =>
  sendSessionCommand(id, { type: 'updateWorkingDirectory', dir });

/** Answers that arrive in the session that the user looks at are not unread. An empty id: the user looks at none. */
export const setActiveViewingSession = (id: string) =>
  sendSessionCommand(id, { type: 'setActiveViewing', workspaceId: store.get(windowWorkspaceIdAtom) ?? '' });

/** Null stands for the default model. */
export function setSessionModel(id: string, model: string | null, connectionSlug?: string): Promise<boolean> {
  const fields = {
    ...changedFields({ type: 'session_model_changed', model }),
    ...(connectionSlug && changedFields({ type: 'connection_changed', connectionSlug })),
  };
  const workspaceId = store.get(windowWorkspaceIdAtom) ?? '';
  return changeAtOnce(id, fields, () => window.appBridge.setSessionModel(id, workspaceId, model, connectionSlug));
}

/** For commands without an answer. */
export function sendSessionCommand(id: string, command: SessionCommand): Promise<boolean> {
  return changeAtOnce(id, expectedFields(command), () => window.appBridge.sessionCommand(id, command));
}

/** Its failure is the caller's. */
export async function createSession(workspaceId: string, options?: CreateSessionOptions): Promise<Session> {
  const session = await window.appBridge.createSession(workspaceId, options);
  if (session.workspaceId === store.get(windowWorkspaceIdAtom)) addSession(session);
  return session;
}

/** A session is named with its first message. */
export function isEmptySession(meta?: SessionMeta | null): boolean {
  return !meta?.lastFinalMessageId && !meta?.name;
}

/** Asks first, unless the session is empty. Resolves to whether it is deleted; the event removes it from the page. */
export async function deleteSession(id: string, skipConfirmation = false): Promise<boolean> {
  const meta = getSessionMeta(id);
  try {
    const mustAsk = !skipConfirmation && !isEmptySession(meta);
    if (mustAsk && !(await window.appBridge.showDeleteSessionConfirmation(meta?.name || 'Untitled'))) return false;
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
    // What has been changed again since then stays.
    const untouched = Object.entries(fields).filter(([key, value]) => now[key] === value);
    updateSessionById(id, Object.fromEntries(untouched.map(([key]) => [key, before[key]])));
    reportFailure('セッションを変更できませんでした', error);
    return false;
  }
}

/** What the command's event will say. The last three have none. */
function expectedFields(command: SessionCommand): Partial<SessionMeta> {
  switch (command.type) {
    case 'flag':
      return changedFields({ type: 'session_flagged' });
    case 'unflag':
      return changedFields({ type: 'session_unflagged' });
    case 'archive':
      return changedFields({ type: 'session_archived' });
    case 'unarchive':
      return changedFields({ type: 'session_unarchived' });
    case 'rename':
      return changedFields({ type: 'name_changed', name: command.name });
    case 'setSessionStatus':
      return changedFields({ type: 'session_status_changed', sessionStatus: command.state });
    case 'setLabels':
      return changedFields({ type: 'labels_changed', labels: command.labels });
    case 'setSources':
      return changedFields({ type: 'sources_changed', enabledSourceSlugs: command.sourceSlugs });
    case 'setConnection':
      return changedFields({ type: 'connection_changed', connectionSlug: command.connectionSlug });
    case 'updateWorkingDirectory':
      return changedFields({ type: 'working_directory_changed', workingDirectory: command.dir });
    case 'setPermissionMode':
      return changedFields({ type: 'permission_mode_changed', permissionMode: command.mode });
    case 'setThinkingLevel':
      return { thinkingLevel: command.level };
    case 'setActiveViewing':
      return { hasUnread: false };
    case 'markUnread':
      return { hasUnread: true, lastReadMessageId: undefined };
    default:
      return {};
  }
}
