import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';

/** As many as Linux follows for one path. */
const MAX_LINKS = 40;

/**
 * Where a path leads, through every link: the file that is read or written there. Neither the file nor what a link names
 * needs to exist. Null for links that lead in a circle, and for too many of them.
 */
export function followLinks(path: string): string | null {
  return follow(path, { left: MAX_LINKS });
}

/** All branches count together: a few links that name each other several times would keep it busy for hours. */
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
  // Put together as it is written: a ".." behind a link leads out of where that link leads.
  return follow(isAbsolute(target) ? target : `${folder}${sep}${target}`, links);
}

/** Null for what is no link, or missing. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
