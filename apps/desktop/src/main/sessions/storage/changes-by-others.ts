import { isDeepStrictEqual } from 'node:util';
import type { Message, SessionPersistentFields, StoredMessage } from '@zorva-agent/core';
import {
  alignTimes,
  createSessionHeader,
  getKnownFile,
  getSessionFilePath,
  getSessionPath,
  isFileIncomplete,
  joinMessages,
  loadSession,
  pickSessionFields,
  readSessionMetadata,
  readStamp,
  rememberFile,
  SESSION_PERSISTENT_FIELDS,
  sessionPersistenceQueue,
} from '@zorva-agent/shared/sessions';
import { validateSessionStatus } from '@zorva-agent/shared/statuses';
import { isFolder } from '@zorva-agent/shared/utils';
import type { FieldChange } from '../../../shared/session-events.ts';
import { dropAgent, type ManagedSession } from '../session/managed-session.ts';
import { INTERRUPTED, isFromFile, isSaved, messageToStored, storedToMessage } from '../session/messages.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { isAheadOfFile, persistSession, readHeader, toStoredSession } from './persistence.ts';
import { sessionMaker } from './stored-sessions.ts';

// A session's file can also be changed by an editor, a sync tool, git, or another instance of the application that
// shares the folder. The file and the session are then compared, and each gets what it lacks.

/**
 * Reads what others have written into the session's file, and tells the windows. Saves the session if the file lacks a
 * part of it, because an older file may have replaced the newer one. Call this before a session is used or changed.
 * While a turn is running or a save is waiting, nothing is taken over, because each save does this too.
 */
export function takeOverChanges(session: ManagedSession): void {
  if (isAheadOfFile(session) ? lacksMessages(session) : merge(session)) persistSession(session);
}

/** Whether another program has put a file in place that lacks messages. The next save of a turn may be minutes away. */
function lacksMessages({ id, workspace: { rootPath }, messages }: ManagedSession): boolean {
  if (!isFolder(getSessionPath(rootPath, id)) || isUnchanged(rootPath, id)) return false;
  const storedIds = new Set(loadSession(rootPath, id)?.messages.map((message) => message.id));
  return messages.some((message) => isSaved(message) && !storedIds.has(message.id));
}

function isUnchanged(rootPath: string, id: string): boolean {
  return readStamp(getSessionFilePath(rootPath, id)) === getKnownFile(rootPath, id)?.stamp;
}

/**
 * Prevents a save from deleting what others have written into the session's file since it was last read. Their changes
 * are first added to the session, and then the session is saved.
 */
export function keepChangesInSaves(registry: SessionRegistry): void {
  sessionPersistenceQueue.onChangedByOthers = (copy) => {
    const session = registry.get(copy.id);
    if (session?.workspace.rootPath !== copy.workspaceRootPath) return copy;
    merge(session);
    return toStoredSession(session);
  };
}

/** Returns whether the file lacks a part of the session. */
function merge(session: ManagedSession): boolean {
  const { id, workspace, messagesLoaded } = session;
  const { rootPath } = workspace;
  // The stamp contains the size and time of the file, and so shows whether the file has changed. It is read first, so
  // that a write during the reading below is noticed the next time.
  const stamp = readStamp(getSessionFilePath(rootPath, id));
  const known = getKnownFile(rootPath, id);
  // If only the file was deleted, and not the session's folder, the file lacks everything.
  if (!stamp) return session.messages.length > 0 && isFolder(getSessionPath(rootPath, id));
  if (stamp === known?.stamp) return false;
  const metadata = readSessionMetadata(rootPath, id);
  if (!metadata) return false;
  const stored = messagesLoaded ? loadSession(rootPath, id) : null;

  const isAhead = isAheadOfFile(session);
  const theirs = sessionMaker(workspace, () => {})(metadata);
  theirs.enabledSourceSlugs = readHeader(session)?.enabledSourceSlugs;
  const fields = pickSessionFields(theirs);
  const isEarlier = metadata.lastUsedAt < (known?.fields.lastUsedAt ?? 0);
  const { hasNewMessages, isOlder, isBehind } = messagesLoaded
    ? mergeMessages(session, stored?.messages ?? [], isAhead, isEarlier)
    : { hasNewMessages: (session.messageCount ?? theirs.messageCount) !== theirs.messageCount };
  // A damaged header has no id, and its fields are lost.
  if (metadata.storedId && !isOlder) mergeFields(session, fields, known?.fields);
  rememberFile(rootPath, id, { stamp, fields });
  if (!isAhead) {
    const summary = isBehind ? createSessionHeader(toStoredSession(session)) : theirs;
    const { preview, messageCount, lastMessageRole, lastFinalMessageId, tokenUsage } = summary;
    Object.assign(session, { preview, messageCount, lastMessageRole, lastFinalMessageId, tokenUsage });
    // The agent does not know the new messages. The next message gets a new agent, which reads the whole conversation.
    if (hasNewMessages) dropAgent(session);
  }
  const { lastMessageAt, preview, lastMessageRole, hasUnread = false } = session;
  if (hasNewMessages) {
    session.tell({ type: 'conversation_changed', summary: { lastMessageAt, preview, lastMessageRole, hasUnread } });
  }
  return isBehind || (stored !== null && isFileIncomplete(stored));
}

type Fields = Partial<SessionPersistentFields>;

type ToEvent = (session: ManagedSession) => FieldChange | undefined;

/**
 * What happens with a field that others have changed in the file. A function returns the event that tells the windows.
 * The events are sent in the order of this table. With null, the field is taken over without an event, because open
 * windows do not need it. "own" fields are never taken from the file. With `permissionMode`, for example, an agent could
 * give itself more rights by editing the file.
 */
const changedByOthers: Record<keyof SessionPersistentFields, ToEvent | 'own' | null> = {
  labels: ({ labels = [] }) => ({ type: 'labels_changed', labels }),
  isFlagged: ({ isFlagged }) => ({ type: isFlagged ? 'session_flagged' : 'session_unflagged' }),
  isArchived: ({ isArchived }) => ({ type: isArchived ? 'session_archived' : 'session_unarchived' }),
  name: ({ name }) => ({ type: 'name_changed', name }),
  model: ({ model = null }) => ({ type: 'session_model_changed', model }),
  llmConnection: ({ llmConnection }) =>
    llmConnection ? { type: 'connection_changed', connectionSlug: llmConnection } : undefined,
  workingDirectory: ({ workingDirectory }) =>
    workingDirectory ? { type: 'working_directory_changed', workingDirectory } : undefined,
  hasUnread: ({ hasUnread = false }) => ({ type: 'unread_changed', hasUnread }),
  thinkingLevel: ({ thinkingLevel }) => thinkingLevel && { type: 'thinking_level_changed', thinkingLevel },
  enabledSourceSlugs: ({ enabledSourceSlugs = [] }) => ({ type: 'sources_changed', enabledSourceSlugs }),
  sharedUrl: ({ sharedUrl }) => (sharedUrl ? { type: 'session_shared', sharedUrl } : { type: 'session_unshared' }),
  sessionStatus: null, // `mergeFields` sends the event, because a status that no longer exists is shown as another one.

  archivedAt: null,
  sharedId: null,
  sdkSessionId: null,
  lastMessageAt: null,
  lastReadMessageId: null,
  hidden: null,
  connectionLocked: null,
  parentSessionId: null,
  siblingOrder: null,
  agentSlug: null,

  id: 'own',
  workspaceRootPath: 'own',
  createdAt: 'own',
  lastUsedAt: 'own',
  pendingPlanExecution: 'own',
  permissionMode: 'own',
};

/** Takes over the fields that were changed in the file but not in memory. */
function mergeFields(session: ManagedSession, theirs: Fields, before?: Fields): void {
  const own: Fields = pickSessionFields(session);
  const keys = SESSION_PERSISTENT_FIELDS.filter(
    (key) =>
      changedByOthers[key] !== 'own' &&
      !isDeepStrictEqual(theirs[key], own[key]) &&
      (!before || isDeepStrictEqual(own[key], before[key])),
  );
  const shownStatus = () => validateSessionStatus(session.workspace.rootPath, session.sessionStatus);
  const statusBefore = shownStatus();
  Object.assign(session, Object.fromEntries(keys.map((key) => [key, theirs[key]])));
  const sessionStatus = shownStatus();
  for (const [key, toEvent] of Object.entries(changedByOthers)) {
    const isChanged = keys.some((changed) => changed === key);
    const event = isChanged && typeof toEvent === 'function' && toEvent(session);
    if (event) session.tell(event);
  }
  if (sessionStatus !== statusBefore) session.tell({ type: 'session_status_changed', sessionStatus });
}

interface MergeResult {
  /** The session got messages from the file. */
  hasNewMessages: boolean;
  /** The file is an earlier version of the session, and contains nothing new. */
  isOlder?: boolean;
  /** The file lacks messages of the session, or has earlier versions of them. */
  isBehind?: boolean;
}

/**
 * Takes over messages that were added or changed in the file, and their order. Removes partial texts that are missing
 * from a newer file, because it has their complete versions. `isAhead` means that the session has unsaved changes, so
 * its own messages are newer than those of the file. `isEarlier` means that the file was written before the version
 * that was last read or written here.
 */
function mergeMessages(
  session: ManagedSession,
  storedMessages: StoredMessage[],
  isAhead: boolean,
  isEarlier: boolean,
): MergeResult {
  const { messages, turn, streamed } = session;
  // The text that is being written is added to the messages when it is complete.
  const theirs = storedMessages.filter(({ id }) => id !== streamed?.message.id);
  const isOwn = (message: Message) => !isFromFile(message) || message.id === turn?.outgoing.messageId;
  const own = new Map(messages.map((message) => [message.id, message]));
  const theirIds = new Set(theirs.map(({ id }) => id));
  const missing = messages.filter((message) => isSaved(message) && !theirIds.has(message.id));
  const isOlder = isEarlier && missing.length > 0 && theirs.every(({ id }) => own.has(id));
  let isBehind = missing.some(({ isPartial }) => isOlder || !isPartial);

  const fromFile = theirs.map((stored) => {
    const message = own.get(stored.id);
    if (!message) return storedToMessage(stored);
    if ((isAhead && isOwn(message)) || isStoredAs(message, stored)) return message;
    const isNewer = isOlder || (isUnfinished(stored) && !isUnfinished(message));
    isBehind ||= isNewer;
    return isNewer ? message : storedToMessage(stored);
  });
  const isOutdated = ({ id, isPartial }: Message) => isPartial && !isOlder && !theirIds.has(id);
  session.messages = joinMessages(
    fromFile,
    messages.filter((message) => !isOutdated(message)),
  );
  alignTimes(session.messages);
  const hasNewMessages =
    session.messages.length !== messages.length ||
    session.messages.some((message, index) => message !== messages[index]);
  return { hasNewMessages, isOlder, isBehind };
}

/** Whether the message is still waiting, being written or running. A later version of it is finished. */
function isUnfinished(message: Message | StoredMessage): boolean {
  const { isQueued, isBeingAnswered, isPartial, toolStatus, toolResult } = message;
  // A call without a result is read as "Interrupted", although another instance may still be running it.
  return Boolean(isQueued || isBeingAnswered || isPartial || toolStatus === 'executing' || toolResult === INTERRUPTED);
}

function isStoredAs(message: Message, stored: StoredMessage): boolean {
  const own = messageToStored(message);
  // Also compares the JSON texts, because the file does not contain fields that are undefined here.
  return isDeepStrictEqual(own, stored) || JSON.stringify(own) === JSON.stringify(stored);
}
