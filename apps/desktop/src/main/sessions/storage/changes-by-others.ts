import { isDeepStrictEqual } from 'node:util';
import type { Message, SessionPersistentFields, StoredMessage } from '@zorva-agent/core';
import {
  getKnownFile,
  getSessionFilePath,
  loadSession,
  pickSessionFields,
  readSessionMetadata,
  readStamp,
  rememberFile,
  SESSION_PERSISTENT_FIELDS,
  sessionPersistenceQueue,
} from '@zorva-agent/shared/sessions';
import { validateSessionStatus } from '@zorva-agent/shared/statuses';
import type { EventContent } from '../../../shared/session-events.ts';
import { dropAgent, type ManagedSession } from '../session/managed-session.ts';
import { isFromFile, messageToStored, storedToMessage } from '../session/messages.ts';
import { isAheadOfFile, readHeader, toStoredSession } from './persistence.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { sessionMaker } from './stored-sessions.ts';

// A session's file can also be changed by an editor, or by another instance of the application that shares the folder.

/**
 * Reads what others have written into the session's file, and tells the windows. Call this before a session is used or
 * changed. Does nothing while the session has unsaved changes, because saving them also merges the changes of others.
 */
export function takeOverChanges(session: ManagedSession): void {
  if (!isAheadOfFile(session)) merge(session);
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

function merge(session: ManagedSession): void {
  const { id, workspace, messagesLoaded } = session;
  const { rootPath } = workspace;
  // The stamp contains the size and time of the file, and so shows whether the file has changed. It is read first, so
  // that a write during the reading below is noticed the next time.
  const stamp = readStamp(getSessionFilePath(rootPath, id));
  const known = getKnownFile(rootPath, id);
  if (!stamp || stamp === known?.stamp) return;
  const metadata = readSessionMetadata(rootPath, id);
  const stored = messagesLoaded ? loadSession(rootPath, id) : null;
  // The file may be half written. It is read again after its next change.
  if (!metadata || (messagesLoaded && !stored)) return;

  const isAhead = isAheadOfFile(session);
  const theirs = sessionMaker(workspace, () => {})(metadata);
  theirs.enabledSourceSlugs = readHeader(session)?.enabledSourceSlugs;
  const fields = pickSessionFields(theirs);
  mergeFields(session, fields, known?.fields);
  rememberFile(rootPath, id, { stamp, fields });
  const hasNewMessages = stored
    ? mergeMessages(session, stored.messages, isAhead)
    : (session.messageCount ?? theirs.messageCount) !== theirs.messageCount;
  if (!isAhead) {
    const { preview, messageCount, lastMessageRole, lastFinalMessageId, tokenUsage } = theirs;
    Object.assign(session, { preview, messageCount, lastMessageRole, lastFinalMessageId, tokenUsage });
    // The agent does not know the new messages. The next message gets a new agent, which reads the whole conversation.
    if (hasNewMessages) dropAgent(session);
  }
  const { lastMessageAt, preview, lastMessageRole, hasUnread = false } = session;
  if (hasNewMessages) {
    session.tell({ type: 'conversation_changed', summary: { lastMessageAt, preview, lastMessageRole, hasUnread } });
  }
}

type Fields = Partial<SessionPersistentFields>;

/**
 * These fields are never taken from the file. With `permissionMode`, for example, an agent could give itself more
 * rights by editing the file.
 */
const OWN_FIELDS: readonly (keyof Fields)[] = [
  'id',
  'workspaceRootPath',
  'createdAt',
  'lastUsedAt',
  'pendingPlanExecution',
  'permissionMode',
];

/** The events for changed fields. Windows read all other fields when they load the session again. */
const eventsOfFields: { [Field in keyof Fields]: (session: ManagedSession) => EventContent | undefined } = {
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
};

/** Takes over the fields that were changed in the file but not in memory. */
function mergeFields(session: ManagedSession, theirs: Fields, before?: Fields): void {
  const own: Fields = pickSessionFields(session);
  const keys = SESSION_PERSISTENT_FIELDS.filter(
    (key) =>
      !OWN_FIELDS.includes(key) &&
      !isDeepStrictEqual(theirs[key], own[key]) &&
      (!before || isDeepStrictEqual(own[key], before[key])),
  );
  const shownStatus = () => validateSessionStatus(session.workspace.rootPath, session.sessionStatus);
  const statusBefore = shownStatus();
  Object.assign(session, Object.fromEntries(keys.map((key) => [key, theirs[key]])));
  const sessionStatus = shownStatus();
  for (const [key, toEvent] of Object.entries(eventsOfFields)) {
    const event = keys.some((changed) => changed === key) && toEvent(session);
    if (event) session.tell(event);
  }
  if (sessionStatus !== statusBefore) session.tell({ type: 'session_status_changed', sessionStatus });
}

/**
 * Takes over messages that were added or changed in the file, and returns whether there were any. Removes partial texts
 * that are missing from the file, because the file has their complete versions. `isAhead` means that the session has
 * unsaved changes, so its own messages are newer than those of the file.
 */
function mergeMessages({ messages, turn }: ManagedSession, theirs: StoredMessage[], isAhead: boolean): boolean {
  const isOwn = (message: Message) => !isFromFile(message) || message.id === turn?.outgoing.messageId;
  const places = new Map(messages.map(({ id }, index) => [id, index]));
  const added: Message[] = [];
  let hasChanged = false;
  for (const stored of theirs) {
    const index = places.get(stored.id) ?? -1;
    const message = messages[index];
    if (!message) added.push(storedToMessage(stored));
    else if (!(isAhead && isOwn(message)) && !isStoredAs(message, stored)) {
      messages[index] = storedToMessage(stored);
      hasChanged = true;
    }
  }
  const theirIds = new Set(theirs.map(({ id }) => id));
  const outdated = messages.filter(({ id, isPartial }) => isPartial && !theirIds.has(id));
  for (const message of outdated) messages.splice(messages.indexOf(message), 1);
  for (const message of added) {
    messages.splice(messages.findLastIndex(({ timestamp }) => timestamp <= message.timestamp) + 1, 0, message);
  }
  return hasChanged || outdated.length > 0 || added.length > 0;
}

function isStoredAs(message: Message, stored: StoredMessage): boolean {
  const own = messageToStored(message);
  // Also compares the JSON texts, because the file does not contain fields that are undefined here.
  return isDeepStrictEqual(own, stored) || JSON.stringify(own) === JSON.stringify(stored);
}
