import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';

/**
 * Where a path leads, through every link: the file that is read or written there. Neither the file nor what a link names
 * needs to exist. Null for links that lead in a circle.
 */
export function followLinks(path: string, maxLinks = 40): string | null {
  try {
    return realpathSync.native(path);
  } catch {
    if (maxLinks === 0) return null;
    if (path === dirname(path)) return path;
  }
  const folder = followLinks(dirname(path), maxLinks);
  if (folder === null) return null;
  const file = join(folder, basename(path));
  const target = readLink(file);
  if (target === null) return file;
  // Put together as it is written: a ".." behind a link leads out of where that link leads.
  return followLinks(isAbsolute(target) ? target : `${folder}${sep}${target}`, maxLinks - 1);
}

/** Null for what is no link, or missing. */
function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
