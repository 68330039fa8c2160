import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Message, SessionMetadata, StoredAttachment, StoredMessage, Workspace } from '@zorva-agent/core';
import type { SentAttachment } from '@zorva-agent/shared/agent';
import { readFileAttachment } from '@zorva-agent/shared/attachments';
import { getWorkspaces } from '@zorva-agent/shared/config';
import {
  detachCopies,
  getSessionFilePath,
  getSessionPath,
  isFileIncomplete,
  isSameSession,
  isWrittenByOthers,
  listSessions,
  listUnusableNames,
  loadNewestSession,
  readSessionMetadata,
  rememberFile,
  SESSION_ID_PATTERN,
} from '@zorva-agent/shared/sessions';
import { validateSessionStatus } from '@zorva-agent/shared/statuses';
import { createLogger, isFolder } from '@zorva-agent/shared/utils';
import { getWorkspaceSessionsPath, isValidWorkspace, keepOutOfCommits } from '@zorva-agent/shared/workspaces';
import type { PageHeader, Session } from '../../../shared/session.ts';
import { withStreamedText } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { INTERRUPTED, isWaitingHere, storedToMessage } from '../session/messages.ts';
import type { OutgoingMessage } from '../session/running-turn.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { takeOverChanges } from '../storage/changes-by-others.ts';
import { persistSession, UNREADABLE_CONVERSATION } from '../storage/persistence.ts';
import { sessionMaker } from '../storage/stored-sessions.ts';
import { watchBackground } from './background-calls.ts';

const log = createLogger('session');

/** A copied folder counts as complete when nothing in it has changed for this time. */
const COPY_PAUSE_MS = 2000;

/** Loads all sessions of all workspaces. Reads only the first line of each file. */
export function loadSessionsFromDisk(registry: SessionRegistry): void {
  for (const workspace of getWorkspaces()) loadWorkspaceSessions(registry, workspace);
  log.info(`Loaded ${registry.all().length} sessions`);
}

/** Loads the sessions of a workspace that was added, or whose drive was connected, after the start. */
export function loadAddedWorkspace(registry: SessionRegistry, workspaceId: string): void {
  if (registry.all().some(({ workspace }) => workspace.id === workspaceId)) return;
  const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
  if (workspace) loadWorkspaceSessions(registry, workspace);
}

/**
 * Loads a session whose folder has appeared while the application runs, because another instance has created it or a
 * file manager has copied or restored it.
 */
export function loadAddedSession(registry: SessionRegistry, workspaceId: string, sessionId: string): void {
  const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
  if (!workspace) return;
  const isReturned =
    existsSync(getSessionFilePath(workspace.rootPath, sessionId)) && registry.restore(workspace, sessionId);
  // Does nothing if this process itself is creating or deleting the session.
  if (!isReturned && !isWrittenByOthers(workspace.rootPath, sessionId)) return;
  loadAddedWorkspace(registry, workspaceId);
  const metadata = registry.get(sessionId) ? undefined : readSessionMetadata(workspace.rootPath, sessionId);
  if (metadata && isCopy(registry, workspace, metadata)) return loadCopy(registry, workspace, sessionId);
  if (metadata) {
    // The file's permission mode is ignored, because an agent may have written the file to get more rights.
    const stored = Object.assign(metadata, { permissionMode: undefined });
    registry.add(sessionMaker(workspace, registry.sendToWorkspace)(stored));
  }
  const session = registry.get(sessionId);
  if (session && isReturned) takeOverChanges(session);
  session?.tell({ type: 'session_created', parentSessionId: session.parentSessionId });
}

/**
 * Reads the messages from the file, or only what others have changed since the last reading. Messages that were waiting
 * when the application ended are added to the session's queue.
 */
export async function ensureMessagesLoaded(session: ManagedSession): Promise<void> {
  takeOverChanges(session);
  if (session.messagesLoaded) return;
  // There is no `await` from here on. Otherwise two callers at the same time would load the messages twice.
  const stored = loadNewestSession(session.workspace.rootPath, session.id);
  // Throws if the file cannot be read. If the conversation were empty instead, the next save would delete the stored
  // one.
  if (!stored && !isGone(session)) throw new Error(UNREADABLE_CONVERSATION);
  // Remembers the file as empty. If it returns later, it counts as changed, and its messages are added to the session.
  if (!stored) rememberFile(session.workspace.rootPath, session.id, { stamp: '', fields: {} });
  const messages = stored?.messages ?? [];
  session.messages = messages.map(closeTool).map(storedToMessage);
  session.enabledSourceSlugs ??= stored?.enabledSourceSlugs;
  // A message without `queuedBy` is not sent either. The session may come from a stranger, and the message would run as
  // soon as the user looks at the session.
  const waiting = messages.filter((message) => message.type === 'user' && isWaitingHere(message));
  session.messageQueue.push(...waiting.map(toOutgoing));
  session.messagesLoaded = true;
  if (stored && isFileIncomplete(stored)) persistSession(session);
}

/** Returns the sessions without their messages. The session with the newest message comes first. */
export function getSessions(registry: SessionRegistry, workspaceId?: string): Session[] {
  const statusOf = createStatusLookup();
  return registry
    .all()
    .filter(({ workspace }) => !workspaceId || workspace.id === workspaceId)
    .toSorted((a, b) => b.lastMessageAt - a.lastMessageAt)
    .map((session) => toPageSession(session, statusOf));
}

/** Returns a session with its messages, for a window that opens it. */
export async function getSession(registry: SessionRegistry, sessionId: string): Promise<Session | null> {
  const session = registry.get(sessionId);
  if (!session) return null;
  await ensureMessagesLoaded(session);
  // Background calls that began before the last restart of the application are not watched yet.
  if (!session.turn) watchBackground(session);
  return {
    ...toPageSession(session),
    messages: withShownMarks(withStreamedText(session), session),
    messageCount: undefined, // left out, because the page counts the messages itself
    sessionFolderPath: getSessionPath(session.workspace.rootPath, sessionId),
  };
}

/**
 * Corrects the marks for the windows. Only the messages in the queue are shown as waiting, and the answer of the running
 * turn is not shown as cut off. The session itself keeps the marks, because they must be in the file if the application
 * is killed, and because another instance may still send its message.
 */
function withShownMarks(messages: Message[], { turn, messageQueue }: ManagedSession): Message[] {
  const isInTurn = ({ id }: Message) => id === turn?.outgoing.messageId;
  if (!messages.some((message) => message.isQueued || isInTurn(message))) return messages;
  const waiting = new Set(messageQueue.map(({ messageId }) => messageId));
  return messages.map((message) => ({
    ...message,
    isQueued: message.isQueued && waiting.has(message.id),
    isBeingAnswered: isInTurn(message) ? undefined : message.isBeingAnswered,
  }));
}

function loadWorkspaceSessions(registry: SessionRegistry, workspace: Workspace): void {
  const { rootPath } = workspace;
  try {
    const toSession = sessionMaker(workspace, registry.sendToWorkspace);
    let stored = listSessions(rootPath);
    const copies = stored.filter((session) => isCopy(registry, workspace, session)).map(({ id }) => id);
    copies.push(...listUnusableNames(rootPath));
    if (copies.length > 0) {
      log.info(`${copies.length} sessions of ${rootPath} are copies`);
      detachCopies(rootPath, copies, (id) => registry.get(id) !== undefined);
      stored = listSessions(rootPath);
    }
    for (const metadata of stored) {
      // Sessions are looked up by id alone, so only the first of several sessions with the same id is loaded.
      if (!registry.get(metadata.id)) registry.add(toSession(metadata));
    }
  } catch (error) {
    log.error(`Failed to load the sessions of ${rootPath}:`, error);
  }
  if (isValidWorkspace(rootPath)) void keepOutOfCommits(rootPath);
}

/** Whether the session's folder is a copy of another session's, which was copied alone or with its workspace. */
function isCopy(registry: SessionRegistry, { rootPath }: Workspace, { id, storedId }: SessionMetadata): boolean {
  const original = registry.get(id)?.workspace.rootPath;
  if (original !== undefined) return !isSameSession(getSessionPath(original, id), getSessionPath(rootPath, id));
  if (!SESSION_ID_PATTERN.test(id)) return true;
  return storedId !== undefined && storedId !== id && existsSync(getSessionFilePath(rootPath, storedId));
}

/** Loads a copied session when its folder is complete, because a file manager may still be copying the files in it. */
function loadCopy(registry: SessionRegistry, workspace: Workspace, folderName: string): void {
  const { id: workspaceId, rootPath } = workspace;
  if (isChanging(getSessionPath(rootPath, folderName))) {
    sleep(COPY_PAUSE_MS, undefined, { ref: false })
      .then(() => loadAddedSession(registry, workspaceId, folderName))
      .catch((error: unknown) => log.error(`Cannot load the copied session ${folderName}:`, error));
    return;
  }
  const ids = detachCopies(rootPath, [folderName], (id) => registry.get(id) !== undefined);
  for (const id of ids) loadAddedSession(registry, workspaceId, id);
}

function isChanging(folder: string): boolean {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name));
  const changeTimes = paths.map((path) => statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0);
  return changeTimes.some((time) => Math.abs(Date.now() - time) < COPY_PAUSE_MS);
}

/**
 * Whether the session's file was deleted. False if the whole workspace is missing, because its drive may be
 * disconnected.
 */
function isGone({ id, workspace: { rootPath } }: ManagedSession): boolean {
  return isFolder(getWorkspaceSessionsPath(rootPath)) && !existsSync(getSessionFilePath(rootPath, id));
}

/** Ends a tool call that was running when the application ended. Otherwise it would be shown as running for ever. */
function closeTool(message: StoredMessage): StoredMessage {
  if (message.toolStatus !== 'executing') return message;
  const result = { content: INTERRUPTED, toolResult: INTERRUPTED, isError: true, isUnseen: true };
  return { ...message, toolStatus: 'completed', ...result };
}

function toOutgoing({ id, content, attachments, ultrathink }: StoredMessage): OutgoingMessage {
  return {
    messageId: id,
    text: content,
    attachments: attachments?.map(readAgain),
    storedAttachments: attachments,
    options: ultrathink ? { ultrathinkEnabled: true } : undefined,
    isSentAgain: true,
  };
}

/**
 * Reads the file of an attachment again, because the message is sent again. If that fails, the agent still gets the
 * file's path.
 */
function readAgain(stored: StoredAttachment): SentAttachment {
  const { type, name, mimeType, size, storedPath, markdownPath, resizedBase64 } = stored;
  const attachment = { type, name, mimeType, size, path: storedPath, storedPath, markdownPath };
  try {
    const file = readFileAttachment(storedPath);
    return { ...attachment, text: file?.text, base64: resizedBase64 ?? file?.base64 };
  } catch (error) {
    log.warn(`Cannot read the attachment ${storedPath}`, error);
    return attachment;
  }
}

/**
 * Returns a function that gives the status to show for a session. The function caches its results, because there may be
 * thousands of sessions.
 */
export function createStatusLookup() {
  const shown = new Map<string, string>();
  return ({ workspace: { rootPath }, sessionStatus }: ManagedSession) => {
    const key = `${sessionStatus}:${rootPath}`;
    const known = shown.get(key) ?? validateSessionStatus(rootPath, sessionStatus);
    shown.set(key, known);
    return known;
  };
}

/** Returns the fields of a session that the lists of the pages show. */
function toPageSession(session: ManagedSession, statusOf = createStatusLookup()): Session {
  return {
    id: session.id,
    workspaceId: session.workspace.id,
    workspaceName: session.workspace.name,
    createdAt: session.createdAt,
    lastMessageAt: session.lastMessageAt,
    name: session.name,
    preview: session.preview,
    isFlagged: session.isFlagged,
    sessionStatus: statusOf(session),
    labels: session.labels,
    hidden: session.hidden,
    lastReadMessageId: session.lastReadMessageId,
    hasUnread: session.hasUnread,
    enabledSourceSlugs: session.enabledSourceSlugs,
    permissionMode: session.permissionMode,
    workingDirectory: session.workingDirectory,
    model: session.model,
    llmConnection: session.llmConnection,
    thinkingLevel: session.thinkingLevel,
    sharedUrl: session.sharedUrl,
    sharedId: session.sharedId,
    isArchived: session.isArchived,
    archivedAt: session.archivedAt,
    parentSessionId: session.parentSessionId,
    siblingOrder: session.siblingOrder,
    agentSlug: session.agentSlug,
    messages: [],
    // The header's count dates from the start of the application.
    messageCount: session.messagesLoaded ? session.messages.length : session.messageCount,
    lastMessageRole: session.lastMessageRole,
    lastFinalMessageId: session.lastFinalMessageId,
    tokenUsage: session.tokenUsage,
    isProcessing: session.turn !== null,
    currentStatus: session.currentStatus,
  } satisfies Session & Record<keyof PageHeader, unknown>; // so that the compiler reports a missing field
}
