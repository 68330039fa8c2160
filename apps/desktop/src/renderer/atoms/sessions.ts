import { hasSameFields } from '@zorva-agent/ui/lib/has-same-fields.ts';
import { atom } from 'jotai';
import { selectAtom } from 'jotai/utils';
import { atomFamily } from 'jotai-family';
import { findLastFinalMessage } from '@/event-processor/messages.ts';
import { excuseLongOutput } from '@/event-processor/tools.ts';
import type { Message, Session } from '../../shared/types.ts';
import { store } from './store.ts';

// A session is kept in two halves. Text that streams in then redraws only the components that show messages.

/** All of a session but its messages. */
export type SessionMeta = Omit<Session, 'messages'>;

export const windowWorkspaceIdAtom = atom<string | null>(null);

/** Whether the list of the window's workspace has come. */
export const sessionsLoadedAtom = atom(false);

/** Includes hidden sessions. The map is replaced only when a field of a session has changed. */
export const sessionMetaMapAtom = atom<ReadonlyMap<string, SessionMeta>>(new Map());

export const sessionMetaAtomFamily = atomFamily((id: string) => atom((get) => get(sessionMetaMapAtom).get(id) ?? null));

const NO_MESSAGES: Message[] = [];

/** Before the session is loaded, these are only the messages that events have brought. */
export const sessionMessagesAtomFamily = atomFamily((_id: string) => atom(NO_MESSAGES));

/** The calls whose command or sub-agent still runs in the background. */
export const backgroundCallsAtomFamily = atomFamily((id: string) =>
  selectAtom(
    sessionMessagesAtomFamily(id),
    (messages) => messages.filter(({ toolStatus }) => toolStatus === 'backgrounded'),
    (some, others) => some.length === others.length && some.every((call, index) => call === others[index]),
  ),
);

/** The sessions whose messages have been fetched. */
export const loadedSessionsAtom = atom<ReadonlySet<string>>(new Set<string>());

const sessionLoadingPromises = new Map<string, Promise<Session | null>>();

export function getSessionMeta(id: string): SessionMeta | undefined {
  return store.get(sessionMetaMapAtom).get(id);
}

export function getSession(id: string): Session | null {
  const meta = getSessionMeta(id);
  return meta ? { ...meta, messages: store.get(sessionMessagesAtomFamily(id)) } : null;
}

/** Replaces all sessions with those of a workspace. */
export function initializeSessions(sessions: readonly Session[]): void {
  sessionLoadingPromises.clear();
  store.set(loadedSessionsAtom, new Set());
  for (const id of sessionMessagesAtomFamily.getParams()) store.set(sessionMessagesAtomFamily(id), NO_MESSAGES);
  store.set(sessionMetaMapAtom, new Map(sessions.map((session) => [session.id, extractSessionMeta(session)])));
}

/** For a session that comes with its messages. */
export function addSession(session: Session): void {
  store.set(loadedSessionsAtom, (loaded) => new Set(loaded).add(session.id));
  writeSession(session);
}

export function removeSession(id: string): void {
  if (!getSessionMeta(id)) return;
  const metas = new Map(store.get(sessionMetaMapAtom));
  const loaded = new Set(store.get(loadedSessionsAtom));
  metas.delete(id);
  loaded.delete(id);
  store.set(sessionMetaMapAtom, metas);
  store.set(loadedSessionsAtom, loaded);
  store.set(sessionMessagesAtomFamily(id), NO_MESSAGES);
  for (const family of [sessionMetaAtomFamily, sessionMessagesAtomFamily, backgroundCallsAtomFamily]) family.remove(id);
}

/** Changes only the page's copy. Does nothing when the page does not have the session. */
export function updateSessionById(
  id: string,
  change: Partial<Session> | ((session: Session) => Partial<Session>),
): void {
  const session = getSession(id);
  if (session) writeSession({ ...session, ...(typeof change === 'function' ? change(session) : change) });
}

/** Fetches a session once. The page may not know it yet. Null when the window's workspace has no such session. */
export function ensureSessionMessagesLoaded(id: string): Promise<Session | null> {
  if (store.get(loadedSessionsAtom).has(id)) return Promise.resolve(getSession(id));
  return sessionLoadingPromises.get(id) ?? fetchSession(id);
}

/** For a conversation that has changed outside this application. Does nothing when the page does not have it. */
export async function reloadSessionMessages(id: string): Promise<void> {
  if (store.get(loadedSessionsAtom).has(id) || sessionLoadingPromises.has(id)) await fetchSession(id);
}

function fetchSession(id: string): Promise<Session | null> {
  // A newer request or a new list of sessions has come meanwhile when this is false.
  const isWanted = () => sessionLoadingPromises.get(id) === loading;
  const loading: Promise<Session | null> = window.appBridge
    .getSessionMessages(id)
    .then((answer) => {
      if (isWanted() && answer?.workspaceId === store.get(windowWorkspaceIdAtom)) addSession(merge(answer));
      return getSession(id);
    })
    .finally(() => isWanted() && sessionLoadingPromises.delete(id));
  sessionLoadingPromises.set(id, loading);
  return loading;
}

export function extractSessionMeta({ messages, ...meta }: Session): SessionMeta {
  return {
    ...meta,
    lastFinalMessageId: findLastFinalMessage(messages)?.id ?? meta.lastFinalMessageId,
    messageCount: Math.max(meta.messageCount ?? 0, messages.length),
  };
}

/**
 * Events and answers arrive in the order in which they were sent, so the answer includes all earlier events. The page
 * keeps its own fields, because a command that is still on its way may have changed them.
 */
function merge(answer: Session): Session {
  const own = getSession(answer.id) ?? answer;
  const unconfirmed = own.messages.filter(({ role, isPending }) => role === 'user' && isPending);
  return {
    ...own,
    messages: [...answer.messages.map(excuseLongOutput), ...unconfirmed],
    // The list of sessions does not have these fields.
    enabledSourceSlugs: answer.enabledSourceSlugs,
    sessionFolderPath: answer.sessionFolderPath ?? own.sessionFolderPath,
    tokenUsage: answer.tokenUsage ?? own.tokenUsage,
  };
}

function writeSession(session: Session): void {
  store.set(sessionMessagesAtomFamily(session.id), session.messages);
  const meta = extractSessionMeta(session);
  const before = getSessionMeta(session.id);
  if (before && hasSameFields(meta, before)) return;
  store.set(sessionMetaMapAtom, (metas) => new Map(metas).set(session.id, meta));
}
