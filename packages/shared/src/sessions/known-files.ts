import { statSync } from 'node:fs';
import type { SessionPersistentFields } from '@zorva-agent/core';
import { getSessionFilePath } from './folders.ts';

// Another instance, or another computer through a synced folder, may write the same session file. This module remembers
// the file's state when this process last read or wrote it. Comparing shows whether others have written the file since,
// and which fields have been changed here.

export interface KnownFile {
  /** Changes with every write. */
  stamp: string;
  fields: Partial<SessionPersistentFields>;
}

const knownFiles = new Map<string, KnownFile>();

export function getKnownFile(workspaceRoot: string, sessionId: string): KnownFile | undefined {
  return knownFiles.get(getSessionFilePath(workspaceRoot, sessionId));
}

/** Call this only if the running session has everything that is in the file. */
export function rememberFile(workspaceRoot: string, sessionId: string, known: KnownFile): void {
  knownFiles.set(getSessionFilePath(workspaceRoot, sessionId), known);
}

/** Undefined if the file does not exist. Renaming a file does not change its stamp. */
export function readStamp(file: string): string | undefined {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats && `${stats.ino} ${stats.size} ${stats.mtimeMs}`;
}

/** Also true for a file that this process has never read or written. */
export function isWrittenByOthers(workspaceRoot: string, sessionId: string): boolean {
  const stamp = readStamp(getSessionFilePath(workspaceRoot, sessionId));
  return stamp !== undefined && stamp !== getKnownFile(workspaceRoot, sessionId)?.stamp;
}

/** False for a file that this process has never read or written, and for a missing file. */
export function isChangedByOthers(workspaceRoot: string, sessionId: string): boolean {
  return getKnownFile(workspaceRoot, sessionId) !== undefined && isWrittenByOthers(workspaceRoot, sessionId);
}
