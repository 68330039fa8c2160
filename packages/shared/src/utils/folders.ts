import { type Dirent, mkdirSync, readdirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { createLogger } from './debug.ts';

const log = createLogger('utils');

/**
 * Makes a folder when it is missing, but none of those around it: without them, the drive it belongs on may not be
 * there, and nothing must take its place.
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
 * Makes a folder with those around it, for a place that a person has chosen. Node's own recursive way never returns
 * where a folder is there and yet says at every step that it is not, as below /proc.
 */
export function ensureFolders(path: string): string {
  if (isFolder(path)) return path;
  if (dirname(path) !== path) ensureFolders(dirname(path));
  return ensureFolder(path);
}

/** The names of the folders in a folder, links to folders included; none when there is no such folder. */
export function listFolders(folder: string): string[] {
  return readEntries(folder)
    .filter((entry) => isFolderEntry(folder, entry))
    .map(({ name }) => name);
}

/** The same, but returns none when the folder cannot be listed. */
export function tryListFolders(folder: string): string[] {
  try {
    return listFolders(folder);
  } catch (error) {
    log.debug(`Cannot list ${folder}:`, error);
    return [];
  }
}

/** Whether an entry of the folder is a folder, or a link to one. */
export function isFolderEntry(folder: string, entry: Dirent): boolean {
  return entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(folder, entry.name)));
}

/** False also for a link that leads nowhere, and for what has just gone. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** False also for a folder that cannot be read. An empty one may be where a drive is mounted later. */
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
