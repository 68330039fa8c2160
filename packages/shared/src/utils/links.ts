import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';

/** Linux follows at most this many symbolic links in one path. */
const MAX_LINKS = 40;

/**
 * Follows all symbolic links in a path, and returns the file that is really read or written. That file need not exist.
 * Returns null if the links form a circle, or if there are too many.
 */
export function followLinks(path: string): string | null {
  return follow(path, { left: MAX_LINKS });
}

/**
 * `links.left` counts down over all recursive calls together. With a separate limit for each call, a few links that
 * refer to each other several times could take hours.
 */
function follow(path: string, links: { left: number }): string | null {
  try {
    return realpathSync.native(path);
  } catch {
    if (path === dirname(path)) return path;
  }
  const folder = follow(dirname(path), links);
  if (folder === null) return null;
  const file = join(folder, basename(path));
  const target = readLink(file);
  if (target === null) return file;
  if (links.left === 0) return null;
  links.left--;
  // Does not use `join`, which would remove a ".." together with the name before it. If that name is a link, ".." means
  // the parent folder of the link's target.
  return follow(isAbsolute(target) ? target : `${folder}${sep}${target}`, links);
}

/** Returns null if the path does not exist or is not a symbolic link. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
