import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { followLinks, paths } from '@zorva-agent/shared/utils';
import { getChosenPaths } from '../chosen-folders.ts';

// Decides which files a page can read. The paths come from conversations, so anybody can have written them, for example
// the author of a web page that the agent has read. Allowed are the home folder, the temporary folder and the folders
// that the user has chosen, but no keys or credentials in them.

const SENSITIVE = [
  /\.(ssh|gnupg|codex-home|copilot-config)[/\\]/,
  /\.aws[/\\]credentials/,
  /\.env($|\.)/,
  /credentials\.json$/,
  /secrets?\./i,
  /\.(pem|key)$/,
];

const OUTSIDE = 'Access denied: file path is outside allowed directories';

/**
 * No page can read this folder, because it contains the browser's profile with the cookie that gives access to the
 * pages.
 */
const SHELL_FOLDER = join(CONFIG_DIR, 'shell');

/** Returns the path with its links resolved, or fails. Use only the returned path. */
export async function validateFilePath(given: string, platform = process.platform): Promise<string> {
  const chosen = getChosenPaths();
  const isKnownPlace = (folder: string) => pathStartsWith(normalize(given), folder, true);
  // This comes first, because Windows signs in to a host in the user's name as soon as a program looks at
  // "\\host\share".
  if (platform === 'win32' && /^[/\\](?:[/\\]|\?\?)/.test(given) && ![homedir(), ...chosen].some(isKnownPlace))
    throw new Error(OUTSIDE);
  const expanded = paths.expandTilde(normalize(given));
  if (!isAbsolute(expanded)) throw new Error('Only absolute file paths are allowed');
  const path = await resolveLinks(expanded);
  const ignoresCase = platform === 'darwin' || platform === 'win32';
  const isInside = async (folder: string) =>
    [folder, await resolveLinks(folder)].some((root) => pathStartsWith(path, root, ignoresCase));

  // Does not follow links in the names of chosen folders, because an agent could replace such a folder by a link to
  // another place.
  const isChosen = chosen.some((folder) => pathStartsWith(path, folder, ignoresCase));
  if (!isChosen && !(await isInside(homedir())) && !(await isInside(tmpdir()))) {
    throw new Error(OUTSIDE);
  }
  const spelling = ignoresCase ? path.toLowerCase() : path;
  if (SENSITIVE.some((pattern) => pattern.test(spelling)) || (await isInside(SHELL_FOLDER))) {
    throw new Error('Access denied: cannot read sensitive files');
  }
  return path;
}

/** Asynchronous, so that a drive that does not answer cannot block the application. */
function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(() => followLinks(path) ?? path);
}
