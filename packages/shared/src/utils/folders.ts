import { type Dirent, mkdirSync, readdirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { createLogger } from './debug.ts';

const log = createLogger('utils');

/**
 * Creates a folder if it is missing, but not its parent folders. If a parent folder is missing, its drive may not be
 * connected, and the new folder would take the drive's place.
 */
export function ensureFolder(path: string): string {
  try {
    mkdirSync(path);
  } catch (error) {
    if (!isFolder(path)) throw error;
  }
  return path;
}

/**
 * Creates a folder and its parents, for a path that the user chose. Does not use the `recursive` option of Node, which
 * never returns for some paths, such as those below /proc.
 */
export function ensureFolders(path: string): string {
  if (isFolder(path)) return path;
  if (dirname(path) !== path) ensureFolders(dirname(path));
  return ensureFolder(path);
}

/**
 * Returns the names of the folders inside a folder, including links to folders. Returns an empty list if the folder
 * does not exist.
 */
export function listFolders(folder: string): string[] {
  return readEntries(folder)
    .filter((entry) => isFolderEntry(folder, entry))
    .map(({ name }) => name);
}

/** Like `listFolders`, but also returns an empty list if the folder cannot be read. */
export function tryListFolders(folder: string): string[] {
  try {
    return listFolders(folder);
  } catch (error) {
    log.debug(`Cannot list ${folder}:`, error);
    return [];
  }
}

/** Whether an entry of the folder is itself a folder, or a link to one. */
export function isFolderEntry(folder: string, entry: Dirent): boolean {
  return entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(folder, entry.name)));
}

/** Checks for a folder or a link to a folder. Returns false for a broken link. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * Checks for an ordinary file or a link to one. Check this before reading a file that a stranger may have written,
 * because a link can also lead to a device such as `/dev/zero`, and reading that never ends.
 */
export function isRegularFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * Whether the folder contains anything. Also false if the folder cannot be read. Use this before adding files to a
 * workspace, because an empty folder may be the mount point of a drive that is not connected.
 */
export function hasEntries(folder: string): boolean {
  try {
    return readdirSync(folder).length > 0;
  } catch {
    return false;
  }
}

function readEntries(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return [];
    throw error;
  }
}
