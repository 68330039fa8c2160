import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';

/** The limit that Linux has for one path. */
const MAX_LINKS = 40;

/**
 * Follows all links in a path, and returns the file that is really read or written. Neither that file nor the target of
 * a link needs to exist. Returns null for links in a circle, and for too many links.
 */
export function followLinks(path: string): string | null {
  return follow(path, { left: MAX_LINKS });
}

/**
 * `links` is shared by all recursive calls. A few links that refer to each other several times would otherwise take
 * hours.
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
  // Joined without normalizing, because a ".." after a link means the parent of the link's target.
  return follow(isAbsolute(target) ? target : `${folder}${sep}${target}`, links);
}

/** Returns null if the path is missing or not a link. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
