import { statSync } from 'node:fs';
import type { SessionPersistentFields } from '@zorva-agent/core';
import { getSessionFilePath } from './folders.ts';

// Another instance of the application may write the same session file, also on another computer through a synced
// folder. This module remembers the file as this process last read or wrote it. A comparison with the present file
// shows whether others have written it since, and which fields have changed in this process.

interface KnownFile {
  /** A text that differs after every write of the file. */
  stamp: string;
  fields: Partial<SessionPersistentFields>;
}

const knownFiles = new Map<string, KnownFile>();

export function getKnownFile(workspaceRoot: string, sessionId: string): KnownFile | undefined {
  return knownFiles.get(getSessionFilePath(workspaceRoot, sessionId));
}

/**
 * Stores the file's present state. Call this only if the running session contains everything that is in the file,
 * because the session's next save would delete the rest.
 */
export function rememberFile(workspaceRoot: string, sessionId: string, known: KnownFile): void {
  knownFiles.set(getSessionFilePath(workspaceRoot, sessionId), known);
}

/** Returns the file's stamp, or undefined if the file does not exist. Renaming a file does not change its stamp. */
export function readStamp(file: string): string | undefined {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats && `${stats.ino} ${stats.size} ${stats.mtimeMs}`;
}

/**
 * Whether others have written the file since this process last read or wrote it. Also true if this process has never
 * read or written the file.
 */
export function isWrittenByOthers(workspaceRoot: string, sessionId: string): boolean {
  const stamp = readStamp(getSessionFilePath(workspaceRoot, sessionId));
  return stamp !== undefined && stamp !== getKnownFile(workspaceRoot, sessionId)?.stamp;
}

/**
 * Whether this process has read or written the file before, and others have changed it since then. False for a missing
 * file.
 */
export function isChangedByOthers(workspaceRoot: string, sessionId: string): boolean {
  return getKnownFile(workspaceRoot, sessionId) !== undefined && isWrittenByOthers(workspaceRoot, sessionId);
}
