import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { followLinks, paths } from '@zorva-agent/shared/utils';
import { getChosenPaths } from '../chosen-folders.ts';

// Paths come to a page from the conversation, and so from anybody. It may have what lies in the home folder, in the
// temporary one and in those that the person has chosen, less keys and credentials.

const SENSITIVE = [
  /\.(ssh|gnupg|codex-home|copilot-config)[/\\]/,
  /\.aws[/\\]credentials/,
  /\.env($|\.)/,
  /credentials\.json$/,
  /secrets?\./i,
  /\.(pem|key)$/,
];

const OUTSIDE = 'Access denied: file path is outside allowed directories';

/** The browser's profile is in it, with the pages' cookie. */
const SHELL_FOLDER = join(CONFIG_DIR, 'shell');

/** Returns where the path really leads. That is the one to use. */
export async function validateFilePath(given: string, platform = process.platform): Promise<string> {
  const chosen = getChosenPaths();
  const isKnownPlace = (folder: string) => pathStartsWith(normalize(given), folder, true);
  // Merely to look at "\\host\share", Windows signs in to that host in the user's name.
  if (platform === 'win32' && /^[/\\](?:[/\\]|\?\?)/.test(given) && ![homedir(), ...chosen].some(isKnownPlace))
    throw new Error(OUTSIDE);
  const expanded = paths.expandTilde(normalize(given));
  if (!isAbsolute(expanded)) throw new Error('Only absolute file paths are allowed');
  const path = await resolveLinks(expanded);
  const ignoresCase = platform === 'darwin' || platform === 'win32';
  const isInside = async (folder: string) =>
    [folder, await resolveLinks(folder)].some((root) => pathStartsWith(path, root, ignoresCase));

  // Links are not followed from a chosen folder, because an agent could put one in its place.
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

/** Without holding up the application, which a drive that does not answer would. */
function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(() => followLinks(path) ?? path);
}
