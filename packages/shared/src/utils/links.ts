import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';

/** Linux follows at most this many symbolic links in one path. */
const MAX_LINKS = 40;

/** Matches the links in `/proc` that lead to the current folder, the root and the open files of a process. */
const PROCESS_LINK = /^\/proc\/[^/]+\/(?:task\/[^/]+\/)?(?:cwd|root|fd|map_files)$/;

/**
 * Follows all symbolic links in a path, and returns the file that is really read or written. That file need not exist.
 * Returns null if the links form a circle, or if there are too many.
 *
 * Some links lead elsewhere for each process, such as `/proc/self/cwd`. Another process may open the path, so such a
 * link is not followed, and the result is the link itself. See `isProcessLink`.
 *
 * `folders` contains the results for the folders that were followed before. Pass the same map to follow many paths
 * quickly.
 */
export function followLinks(path: string, folders = new Map<string, string>()): string | null {
  return follow(path, { left: MAX_LINKS, folders });
}

/** Whether `followLinks` has stopped at this link, because only the process itself knows where the link leads. */
export function isProcessLink(path: string): boolean {
  return PROCESS_LINK.test(path);
}

/**
 * `links.left` counts down over all recursive calls together. With a separate limit for each call, a few links that
 * refer to each other several times could take hours.
 */
function follow(path: string, links: { left: number; folders: Map<string, string> }): string | null {
  // Not on Linux, because the system would follow `/proc/self` as this process.
  const real = process.platform === 'linux' ? null : findRealPath(path);
  if (real !== null) return real;
  const parent = dirname(path);
  if (path === parent) return path;
  const folder = links.folders.get(parent) ?? follow(parent, links);
  // A folder with too many links is not remembered, because a shorter way may still lead to it.
  if (folder === null) return null;
  links.folders.set(parent, folder);
  if (isProcessLink(folder)) return folder;
  const file = join(folder, basename(path));
  if (file === '/proc/self') return file;
  if (file === '/proc/thread-self') return '/proc/self/task/self';
  const target = isProcessLink(file) ? null : readLink(file);
  if (target === null) return file;
  if (links.left === 0) return null;
  links.left--;
  // Does not use `join`, which would remove a ".." together with the name before it. If that name is a link, ".." means
  // the parent folder of the link's target.
  return follow(isAbsolute(target) ? target : `${folder}${sep}${target}`, links);
}

/** Also returns the spelling of the names on the disk, if the disk ignores upper and lower case. */
function findRealPath(path: string): string | null {
  try {
    return realpathSync.native(path);
  } catch {
    return null; // missing
  }
}

/** Returns null if the path does not exist or is not a symbolic link. */
function readLink(path: string): string | null {
  try {
    // `lstat` comes first, because an error of `readlink` takes longer, and most files are no links.
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : null;
  } catch {
    return null; // below a file, or not readable
  }
}
