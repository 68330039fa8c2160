import { homedir } from 'node:os';
import { dirname, isAbsolute, resolve } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { followLinks, paths } from '../../utils/index.ts';
import type { Word } from './words.ts';

/**
 * The folders in which a command may run. There can be several, because a `cd` before it may have failed or may have
 * run in a subshell. Null if the folder is unknown.
 */
export type Folders = readonly string[] | null;

const MAX_FOLDERS = 64;

/** Returns the folders in which the commands after this one may run. Only `cd` changes them. */
export function foldersAfter([program, target, ...rest]: readonly Word[], folders: Folders): Folders {
  if (program?.text !== 'cd' || !folders) return folders;
  if (!target) return [...folders, homedir()];
  const entered = rest.length > 0 || folders.length > MAX_FOLDERS ? null : enter(target, folders);
  return entered && [...new Set([...folders, ...entered])];
}

const FIXED_FOLDER = /^\$\{?(HOME|PWD)\}?(\/[\w/ .-]*)?$/;

export function enter(target: Word, folders: readonly string[]): Folders {
  // No command can choose the values of `$HOME` and `$PWD`.
  const [, variable, below = ''] = (!target.isExact && FIXED_FOLDER.exec(target.text)) || [];
  if (variable) return folders.flatMap((folder) => reachedBy(`.${below}`, variable === 'HOME' ? homedir() : folder));
  // Only the shell can resolve `-` and `~name`, so the folder is unknown.
  if (!target.isExact || /^(?:-|~[^/])/.test(target.text)) return null;
  // `~` is the home folder, but `"~"` is a folder with that name. Both are returned, because the quotes are already
  // removed.
  const named = [target.text, paths.expandTilde(target.text)];
  return folders.flatMap((folder) => named.flatMap((path) => reachedBy(path, folder)));
}

/**
 * Returns both folders to which a path like `link/../x` can lead. The shell first shortens it to `x`. If there is no
 * `x`, the shell follows the link and goes up from its target.
 */
function reachedBy(path: string, folder: string): string[] {
  return [resolve(folder, path), followLinks(isAbsolute(path) ? path : `${folder}/${path}`) ?? folder];
}

/**
 * Returns the folder and the folders above it that may belong to a stranger's project. Stops before the home folder,
 * because that folder and those above it belong to the user.
 */
export function withFoldersAbove(start: string): string[] {
  const folders: string[] = [];
  for (let folder of new Set([start, followLinks(start) ?? start])) {
    for (; folder !== dirname(folder) && !pathStartsWith(homedir(), folder); folder = dirname(folder))
      folders.push(folder);
  }
  return folders;
}
