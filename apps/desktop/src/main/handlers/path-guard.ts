import { realpath } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { followLinks, paths } from '@zorva-agent/shared/utils';
import { getChosenPaths, isChosenFile } from '../chosen-folders.ts';

// Decides which files a page can read. The paths come from conversations, so a stranger may have written them, such as
// the author of a web page that the agent has read. Pages can read the home folder, the temporary folder and the
// folders that the user has chosen, but no files there that usually contain keys or credentials. They can still read such
// a file if the user has chosen the file itself, or has attached it to a message.

const SENSITIVE = [
  /\.(ssh|gnupg|codex-home|copilot-config)[/\\]/,
  /\.aws[/\\]credentials/,
  /\.env($|\.(?!([^/\\]*\.)?(dist|example|sample|template)$))/, // not `.env.example`, which projects share
  /credentials\.json$/,
  /secrets?\./i,
  /\.(pem|key)$/,
];

/** The copy of an attachment in its session's folder. */
const STORED_ATTACHMENT = /[/\\]sessions[/\\][^/\\]+[/\\]attachments[/\\][\da-f-]{36}_[^/\\]+$/;

const OUTSIDE = 'Access denied: file path is outside allowed directories';

/**
 * No page can read this folder. It contains the browser's profile, and a cookie in it gives access to the application's
 * pages.
 */
const SHELL_FOLDER = join(CONFIG_DIR, 'shell');

/**
 * Returns the path after following all symbolic links. Throws if pages must not read it. Use only the returned path,
 * because the links could change.
 */
export async function validateFilePath(given: string, platform = process.platform): Promise<string> {
  const isKnownPlace = (folder: string) => pathStartsWith(normalize(given), folder, true);
  // This check comes before any access to the file. As soon as a program opens a path such as "\\host\share", Windows
  // signs in to that host with the user's name.
  if (
    platform === 'win32' &&
    /^[/\\](?:[/\\]|\?\?)/.test(given) &&
    ![homedir(), ...getChosenPaths()].some(isKnownPlace)
  )
    throw new Error(OUTSIDE);
  const expanded = paths.expandTilde(normalize(given));
  if (!isAbsolute(expanded)) throw new Error('Only absolute file paths are allowed');
  const path = await resolveLinks(expanded);
  const ignoresCase = platform === 'darwin' || platform === 'win32';
  const isInside = async (folder: string) =>
    [folder, await resolveLinks(folder)].some((root) => pathStartsWith(path, root, ignoresCase));

  // Compares the chosen folders as the user chose them, without following symbolic links. An agent could replace a
  // chosen folder by a link to another place, and so make that place readable.
  const isChosen = () => getChosenPaths().some((folder) => pathStartsWith(path, folder, ignoresCase));
  if (!(await isInside(homedir())) && !(await isInside(tmpdir())) && !isChosen()) throw new Error(OUTSIDE);
  const spelling = ignoresCase ? path.toLowerCase() : path;
  const isOwnChoice = isChosenFile(path) || STORED_ATTACHMENT.test(spelling);
  const isSensitive = !isOwnChoice && SENSITIVE.some((pattern) => pattern.test(spelling));
  if (isSensitive || (await isInside(SHELL_FOLDER))) {
    throw new Error('Access denied: cannot read sensitive files');
  }
  return path;
}

/** Follows all symbolic links. Asynchronous, because a drive that does not answer would otherwise block the application. */
function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(() => followLinks(path) ?? path);
}
