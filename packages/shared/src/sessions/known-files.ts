import { statSync } from 'node:fs';
import type { SessionPersistentFields } from '@zorva-agent/core';
import { getSessionFilePath } from './folders.ts';

// Another instance, or another computer through a synced folder, may write a session's file too. What this process last
// read or wrote there tells whether somebody else has done so since, and which fields have been changed here.

export interface KnownFile {
  /** Differs after every write. */
  stamp: string;
  fields: Partial<SessionPersistentFields>;
}

const knownFiles = new Map<string, KnownFile>();

export function getKnownFile(workspaceRoot: string, sessionId: string): KnownFile | undefined {
  return knownFiles.get(getSessionFilePath(workspaceRoot, sessionId));
}

/** Call it only when the running session has all that is in the file. */
export function rememberFile(workspaceRoot: string, sessionId: string, known: KnownFile): void {
  knownFiles.set(getSessionFilePath(workspaceRoot, sessionId), known);
}

/** Undefined when there is no such file. A file keeps its stamp when it is renamed. */
export function readStamp(file: string): string | undefined {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats && `${stats.ino} ${stats.size} ${stats.mtimeMs}`;
}

/** True also for a file that this process has neither read nor written. */
export function isWrittenByOthers(workspaceRoot: string, sessionId: string): boolean {
  const stamp = readStamp(getSessionFilePath(workspaceRoot, sessionId));
  return stamp !== undefined && stamp !== getKnownFile(workspaceRoot, sessionId)?.stamp;
}

/** False for a file that this process has neither read nor written, and for a missing one. */
export function isChangedByOthers(workspaceRoot: string, sessionId: string): boolean {
  return getKnownFile(workspaceRoot, sessionId) !== undefined && isWrittenByOthers(workspaceRoot, sessionId);
}
