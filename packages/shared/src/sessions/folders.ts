import { readdirSync, rmSync, statSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { CONFIG_DIR, ensureInstanceDir } from '../directories/index.ts';
import { ensureFolder, shortHash } from '../utils/index.ts';
import { getWorkspaceSessionsPath } from '../workspaces/index.ts';
import { sanitizeSessionId } from './ids.ts';

// These functions do not check the id. An empty id or ".." would lead to a folder above the session's folder. Call
// `validateSessionId` before you write or delete with an id from outside.

export const SESSION_FILE = 'session.jsonl';

/**
 * The name under which a session file is written before it replaces the old one. Each instance of the application uses
 * another name, because two instances may write the same session at the same time.
 */
export const TEMPORARY_SESSION_FILE = `session.jsonl.${shortHash(`${hostname()} ${CONFIG_DIR}`)}.tmp`;

/**
 * Returns an id for this instance of the application, which distinguishes it from others that use the same workspace.
 * The id stays the same after a restart, and when the computer's name changes with the network.
 */
export function getInstanceId(): string {
  const folder = ensureInstanceDir();
  return shortHash(`${statSync(folder).ino} ${folder}`);
}

export function getSessionPath(workspaceRoot: string, sessionId: string): string {
  return join(getWorkspaceSessionsPath(workspaceRoot), sanitizeSessionId(sessionId));
}

export function getSessionFilePath(workspaceRoot: string, sessionId: string): string {
  return join(getSessionPath(workspaceRoot, sessionId), SESSION_FILE);
}

export function getSessionAttachmentsPath(workspaceRoot: string, sessionId: string): string {
  return join(getSessionPath(workspaceRoot, sessionId), 'attachments');
}

export function getSessionPlansPath(workspaceRoot: string, sessionId: string): string {
  return join(getSessionPath(workspaceRoot, sessionId), 'plans');
}

export function getSessionDataPath(workspaceRoot: string, sessionId: string): string {
  return join(getSessionPath(workspaceRoot, sessionId), 'data');
}

export function getSessionDownloadsPath(workspaceRoot: string, sessionId: string): string {
  return join(getSessionPath(workspaceRoot, sessionId), 'downloads');
}

export function ensureSessionsDir(workspaceRoot: string): string {
  return ensureFolder(getWorkspaceSessionsPath(workspaceRoot));
}

/** Creates the session's folder and the folders in it. */
export function ensureSessionDir(workspaceRoot: string, sessionId: string): string {
  ensureSessionsDir(workspaceRoot);
  const folder = ensureFolder(getSessionPath(workspaceRoot, sessionId));
  for (const name of ['plans', 'attachments', 'long_responses', 'data', 'downloads']) ensureFolder(join(folder, name));
  return folder;
}

export function removeSessionDir(workspaceRoot: string, sessionId: string): void {
  const remove = () => rmSync(getSessionPath(workspaceRoot, sessionId), { recursive: true, force: true });
  try {
    remove();
  } catch {
    // Deleting fails if a running write creates a file in the folder at the same moment. The second try succeeds,
    // because the write cannot continue before this synchronous function returns.
    remove();
  }
}

export function ensureAttachmentsDir(workspaceRoot: string, sessionId: string): string {
  return ensureFolder(getSessionAttachmentsPath(workspaceRoot, sessionId));
}

export function listPlanFileNames(workspaceRoot: string, sessionId: string): string[] {
  try {
    return readdirSync(getSessionPlansPath(workspaceRoot, sessionId)).filter((name) => name.endsWith('.md'));
  } catch {
    return []; // the folder does not exist yet
  }
}
