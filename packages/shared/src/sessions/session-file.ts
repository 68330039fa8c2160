import { closeSync, existsSync, fstatSync, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import type { StoredMessage, StoredSession } from '@zorva-agent/core';
import { hasCode, isRecord } from '@zorva-agent/core/utils';
import { createLogger, expandPath, isRegularFile, normalizePath, perf, safeJsonParse } from '../utils/index.ts';
import { getSessionFilePath } from './folders.ts';
import {
  createSessionHeader,
  findWorkingDirectory,
  pickSessionFields,
  toStoredHeader,
  type StoredHeader,
} from './header.ts';
import { alignTimes, joinMessages, listConflictCopies, splitConflict } from './versions.ts';

const log = createLogger('sessions');

// A session file has one JSON record per line: first the header, then the messages.

/**
 * Stands for the path of the session's folder in the session file, so that the file stays valid when the folder is
 * moved.
 */
export const SESSION_PATH_TOKEN = '{{SESSION_PATH}}';

const LINE_FEED = 10;

/** The files that contained unreadable lines when they were last read. */
const damagedFiles = new Set<string>();

const incompleteSessions = new WeakSet<StoredSession>();

/**
 * All headers are read into this buffer. The session list reads thousands of them, and creating as many buffers would
 * take time.
 */
const fileStart = Buffer.alloc(8192);

/**
 * Returns null if the file is missing or cannot be read. Also adds messages that only a sync tool's copy of the file
 * contains.
 */
export function loadSession(workspaceRoot: string, sessionId: string): StoredSession | null {
  const file = getSessionFilePath(workspaceRoot, sessionId);
  const read = () => (existsSync(file) ? readAllVersions(file) : null);
  const loaded = perf.measureSync('session.loadSession', read, { sessionId });
  if (!loaded) return null;
  // A moved or copied file still contains its old id and workspace. They are replaced here, because the session would
  // otherwise be saved in the old place.
  const workingDirectory = findWorkingDirectory(loaded, workspaceRoot);
  const session = { ...loaded, id: sessionId, workspaceRootPath: workspaceRoot, workingDirectory };
  if (incompleteSessions.has(loaded)) incompleteSessions.add(session);
  return session;
}

/**
 * Whether the session's file is damaged, or lacked a message that was found in another version of it. The file is
 * complete after the session has been saved.
 */
export function isFileIncomplete(loaded: StoredSession): boolean {
  return incompleteSessions.has(loaded);
}

function readAllVersions(file: string): StoredSession | null {
  const versions = [file, ...listConflictCopies(file)].flatMap((each) => readSessionJsonl(each) ?? []);
  const [session, ...others] = versions;
  if (!session) return null;
  const messages = others.map((other) => other.messages.flatMap(asFinished)).reduce(joinMessages, session.messages);
  if (messages.length === session.messages.length) return session;
  alignTimes(messages);
  const joined = { ...session, messages };
  incompleteSessions.add(joined);
  return joined;
}

/**
 * Prepares a message from another version of the file. A partial text is left out, because its complete version may be
 * in the file. A waiting message no longer waits, because the computer that wrote it sends it.
 */
function asFinished(message: StoredMessage): StoredMessage[] {
  return message.isPartial ? [] : [{ ...message, isQueued: undefined, isBeingAnswered: undefined }];
}

export function readSessionJsonl(file: string): StoredSession | null {
  damagedFiles.delete(file);
  try {
    const lines = splitLines(readFileSync(file));
    if (lines.length === 0) return null;
    const versions = splitConflict(lines).map((version) => readVersion(version, file));
    const messages = versions.map((version) => version.messages).reduce(joinMessages);
    const fields = versions.map((version) => version.fields).reduce((ours, theirs) => ({ ...theirs, ...ours }));
    if (!fields.id && messages.length === 0) throw new Error('It contains neither a header nor a message');
    alignTimes(messages);
    const session = { id: '', workspaceRootPath: '', createdAt: messages[0]?.timestamp ?? 0, ...fields, messages };
    if (versions.length > 1 || damagedFiles.has(file)) incompleteSessions.add(session);
    return session;
  } catch (error) {
    log.debug('Failed to read session:', file, error);
    if (!hasCode(error, 'EISDIR')) damagedFiles.add(file);
    return null;
  }
}

function readVersion([headerLine = '', ...messageLines]: string[], file: string) {
  const folder = dirname(file);
  const messages = messageLines.flatMap((line) => {
    const message = parseMessage(line, folder);
    if (!message) damagedFiles.add(file);
    return message ?? [];
  });
  return { fields: readFields(headerLine, file), messages };
}

/** Returns no fields if the first line is damaged, because the messages can still be read then. */
function readFields(headerLine: string, file: string): Partial<StoredSession> {
  try {
    const header = parseHeader(headerLine, dirname(file));
    return {
      ...pickSessionFields(header),
      workspaceRootPath: expandPath(header.workspaceRootPath),
      workingDirectory: expandPath(header.workingDirectory) || undefined,
      tokenUsage: header.tokenUsage,
    };
  } catch (error) {
    log.debug('Failed to read session header:', file, error);
    damagedFiles.add(file);
    return {};
  }
}

/** Reads only the first bytes of the file. Returns null for the few headers that are longer. */
export function readSessionHeader(file: string): StoredHeader | null {
  return readHeader(file, fileStart.length);
}

/** Reads the whole first line. Use it when `readSessionHeader` has returned null. */
export function readLongSessionHeader(file: string): StoredHeader | null {
  return readHeader(file, Infinity);
}

/**
 * Reads the header of any session file. If the first line is damaged or in conflict, the header is made from the rest
 * of the file. Its id is empty if no header was found, so that the session stays in the list. Returns null if the file
 * does not exist.
 */
export function findSessionHeader(file: string): StoredHeader | null {
  return readSessionHeader(file) ?? (isRegularFile(file) ? (readLongSessionHeader(file) ?? recoverHeader(file)) : null);
}

function recoverHeader(file: string): StoredHeader {
  const changedAt = statSync(file).mtimeMs;
  const session = readSessionJsonl(file);
  if (session) return { ...createSessionHeader(session), lastUsedAt: session.lastUsedAt ?? changedAt };
  const preview = 'このセッションのファイルを読み取れません';
  return { id: '', workspaceRootPath: '', createdAt: changedAt, lastUsedAt: changedAt, messageCount: 0, preview };
}

/** Whether the file is empty or ends in the middle of a line. Another program may still be writing it. */
export function isCutOff(file: string): boolean {
  try {
    const descriptor = openSync(file, 'r');
    try {
      const { size } = fstatSync(descriptor);
      return size === 0 || readSync(descriptor, fileStart, 0, 1, size - 1) === 0 || fileStart[0] !== LINE_FEED;
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return false; // There is no file, or it cannot be read.
  }
}

/**
 * Throws if some lines of the file could not be read. The function that replaces the file then keeps a copy of it,
 * because those lines would otherwise be lost. Further calls do not throw until the file is read again.
 */
export function assertReadWhole(file: string): void {
  if (damagedFiles.delete(file)) throw new Error('Some of its lines could not be read');
}

/**
 * Returns the content of a session file. Converts each line to bytes separately, because joining a long conversation to
 * one string first takes several times as long.
 */
export function formatSessionFile(session: StoredSession, sessionFolder: string): Buffer {
  const messages = session.messages.filter(({ isIntermediate }) => !isIntermediate);
  const lines = [createSessionHeader(session), ...messages].map((record) =>
    Buffer.from(`${makeSessionPathPortable(JSON.stringify(record), sessionFolder)}\n`),
  );
  return Buffer.concat(lines);
}

export function makeSessionPathPortable(line: string, sessionFolder: string): string {
  if (!sessionFolder) return line;
  const portable = line.replaceAll(inJson(normalizePath(sessionFolder)), SESSION_PATH_TOKEN);
  return sessionFolder.includes('\\') ? portable.replaceAll(inJson(sessionFolder), SESSION_PATH_TOKEN) : portable;
}

export function expandSessionPath(line: string, sessionFolder: string): string {
  return line.replaceAll(SESSION_PATH_TOKEN, () => inJson(normalizePath(sessionFolder)));
}

/** Splits the file into lines, without the empty ones. */
function splitLines(bytes: Buffer): string[] {
  const lines: string[] = [];
  for (let start = 0, end; start < bytes.length; start = end + 1) {
    end = bytes.indexOf(LINE_FEED, start);
    if (end < 0) end = bytes.length;
    if (end > start) lines.push(bytes.toString('utf8', start, end));
  }
  return lines;
}

function readHeader(file: string, maxBytes: number): StoredHeader | null {
  try {
    return parseHeader(readFirstLine(file, maxBytes), dirname(file));
  } catch (error) {
    log.debug('Failed to read session header:', file, error);
    return null;
  }
}

function readFirstLine(file: string, maxBytes: number): string {
  const descriptor = openSync(file, 'r');
  try {
    for (let buffer = fileStart; ; buffer = Buffer.allocUnsafe(buffer.length * 8)) {
      const length = readSync(descriptor, buffer, 0, buffer.length, 0);
      const end = buffer.indexOf(LINE_FEED);
      if (end > 0 && end < length) return buffer.toString('utf8', 0, end);
      if (length < buffer.length || length >= maxBytes) return buffer.toString('utf8', 0, length);
    }
  } finally {
    closeSync(descriptor);
  }
}

function parseHeader(line: string, folder: string): StoredHeader {
  return toStoredHeader(safeJsonParse(expandSessionPath(line, folder)));
}

function parseMessage(line: string, folder: string): StoredMessage | null {
  try {
    const message: unknown = JSON.parse(expandSessionPath(line, folder));
    if (isStoredMessage(message)) return message;
  } catch {
    // The line is not JSON. The code below logs it, as it does for a line that is JSON but not a message.
  }
  log.debug('Skipping corrupted message line (truncated?):', line.slice(0, 100));
  return null;
}

/**
 * Checks only the fields that every message has. The other fields need no check, because only this application writes
 * them.
 */
function isStoredMessage(value: unknown): value is StoredMessage {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.type === 'string' &&
    typeof value.content === 'string'
  );
}

/** Returns the text as JSON writes it between the quotes of a string, such as `C:\\a` for `C:\a`. */
function inJson(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}
