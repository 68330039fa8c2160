import type { CardMemory } from '@zorva-agent/ui/chat/reading-place.ts';
import { hasSameFields } from '@zorva-agent/ui/lib/has-same-fields.ts';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { selectAtom } from 'jotai/utils';
import { excuseLongOutput } from '@/event-processor/messages.ts';
import { findLastFinalMessage } from '../../shared/answers.ts';
import type { Message, Session } from '../../shared/types.ts';
import { store } from './store.ts';

// The messages of a session are in another atom than its other fields. So when text arrives from the agent, React
// renders only the components that show messages.

/** A session without its messages. */
export type SessionMeta = Omit<Session, 'messages'>;

export const windowWorkspaceIdAtom = atom<string | null>(null);

export const sessionsLoadedAtom = atom(false);

/** All sessions by id, including hidden ones. The map is replaced only when a field of a session has changed. */
export const sessionMetaMapAtom = atom<ReadonlyMap<string, SessionMeta>>(new Map());

export const sessionMetaAtomFamily = atomFamily((id: string) => atom((get) => get(sessionMetaMapAtom).get(id) ?? null));

const NO_MESSAGES: Message[] = [];

/** The messages of a session. Until the session is loaded, these are only the messages that have arrived in events. */
export const sessionMessagesAtomFamily = atomFamily((_id: string) => atom(NO_MESSAGES));

/** The tool calls whose command or sub-agent is still running in the background. */
export const backgroundCallsAtomFamily = atomFamily((id: string) =>
  selectAtom(
    sessionMessagesAtomFamily(id),
    (messages) => messages.filter(({ toolStatus }) => toolStatus === 'backgrounded'),
    (some, others) => some.length === others.length && some.every((call, index) => call === others[index]),
  ),
);

/** What the cards of a session's turns remember while another session is shown, by the key of the turn. */
export const cardMemoriesAtomFamily = atomFamily((_id: string) => atom(new Map<string, CardMemory>()));

/** The sessions whose messages are loaded. */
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

/** Adds a session with its messages, or replaces it. */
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
  const families = [
    sessionMetaAtomFamily,
    sessionMessagesAtomFamily,
    backgroundCallsAtomFamily,
    cardMemoriesAtomFamily,
  ];
  for (const family of families) family.remove(id);
}

/** Changes a session in this page, but not in the main process. Does nothing if the page does not have the session. */
export function updateSessionById(
  id: string,
  change: Partial<Session> | ((session: Session) => Partial<Session>),
): void {
  const session = getSession(id);
  if (session) writeSession({ ...session, ...(typeof change === 'function' ? change(session) : change) });
}

/**
 * Loads a session with its messages, unless they are already loaded. Resolves to null if the workspace does not have
 * the session.
 */
export function ensureSessionMessagesLoaded(id: string): Promise<Session | null> {
  if (store.get(loadedSessionsAtom).has(id)) return Promise.resolve(getSession(id));
  return sessionLoadingPromises.get(id) ?? fetchSession(id);
}

/**
 * Loads the messages again. Call this when a conversation was changed outside the application. Does nothing if the
 * messages were never loaded.
 */
export async function reloadSessionMessages(id: string): Promise<void> {
  if (store.get(loadedSessionsAtom).has(id) || sessionLoadingPromises.has(id)) await fetchSession(id);
}

function fetchSession(id: string): Promise<Session | null> {
  // Returns false if a newer request or a new session list has replaced this request. Its answer is then ignored.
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
 * Combines the loaded session with the session that the page already has. The messages come from the loaded session.
 * They include the changes of all earlier events, because events and answers arrive in order. Most other fields keep
 * the page's values, because a running command may have changed them.
 */
function merge(answer: Session): Session {
  const own = getSession(answer.id) ?? answer;
  const unconfirmed = own.messages.filter(({ role, isPending }) => role === 'user' && isPending);
  return {
    ...own,
    messages: [...answer.messages.map(excuseLongOutput), ...unconfirmed],
    // The session list can lack these fields, because the main process reads some of them together with the messages.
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
