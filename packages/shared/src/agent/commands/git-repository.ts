import { existsSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { followLinks, isRegularFile, normalizePath } from '../../utils/index.ts';
import { enter, withFoldersAbove, type Folders } from './folders.ts';
import { remotesByName, skipGitSwitches } from './programs/index.ts';
import type { Word } from './words.ts';

// Git runs programs that the configuration of a repository names. These checks make sure that a command uses no
// repository that a stranger has put among the files of a project.

const RUNS_GIT = /^(?:git|gh|go)$/;

/**
 * Returns a reason not to run git in these folders, whatever its arguments are. A file named `.git` contains the path
 * of a repository, and git runs programs from that repository's configuration. Git creates such files only for linked
 * worktrees and submodules. Any other one can lead to a repository that a stranger has put among ordinary files.
 */
export function objectToGitFile(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = basename(program).toLowerCase();
  if (!RUNS_GIT.test(name)) return undefined;
  const places = name === 'git' ? gitFolders(args, folders) : folders;
  if (!places) return `\`${program}\` runs programs that the repository names. Name the folder where it runs plainly`;
  const file = places.map(findGitFile).find((found) => found !== undefined && !leadsIntoRepository(found));
  return file && `\`${file}\` leads git to a repository that may run something. Read the project's files instead`;
}

/** Returns the folders in which git starts to look for its repository. */
function gitFolders(args: readonly Word[], folders: Folders): Folders {
  const switches = args.slice(0, args.length - skipGitSwitches(args).length);
  const targets = switches.filter((_, index) => switches[index - 1]?.text === '-C');
  return targets.reduce<Folders>((places, target) => places && enter(target, places), folders);
}

/**
 * Returns the file named `.git` that git would use. Returns undefined if git first finds a folder named `.git`, or
 * finds nothing.
 */
function findGitFile(start: string): string | undefined {
  for (const folder of withFoldersAbove(followLinks(start) ?? start)) {
    const path = join(folder, '.git');
    if (existsSync(join(path, 'HEAD'))) return undefined;
    if (statSync(path, { throwIfNoEntry: false })?.isFile()) return path;
  }
  return undefined;
}

/**
 * Checks whether a file named `.git` leads into a folder named `.git`. The content of such a folder is safe because git
 * itself has created it: neither a clone nor a download can contain a folder of this name.
 */
function leadsIntoRepository(gitFile: string): boolean {
  const target = /^gitdir: (.+?)[\r\n]*$/s.exec(readFileSync(gitFile, 'utf8'))?.[1];
  const folder = target && followLinks(isAbsolute(target) ? target : `${dirname(gitFile)}/${target}`);
  return !!folder && (/\/\.git\/(?:worktrees|modules)\/./.test(normalizePath(folder)) || namesBack(folder, gitFile));
}

/**
 * Checks whether the folder of a worktree contains the whole path of the file that leads to it. Git has written this path
 * when it created the worktree, also for a repository whose folder has another name, such as `.bare`. A stranger does not
 * know where the user puts a project.
 */
function namesBack(folder: string, gitFile: string): boolean {
  const file = join(folder, 'gitdir');
  if (!isRegularFile(file)) return false;
  // Links in this path are not followed, because a link such as `/proc/self/cwd` leads to any folder.
  return normalizePath(readFileSync(file, 'utf8').trim()) === normalizePath(followLinks(gitFile) ?? '');
}

/**
 * Refuses the name of a remote that is also the name of a folder. If git does not know the remote, it uses the folder
 * as a repository and runs programs from its configuration.
 */
export function objectToRemotes(args: readonly Word[], folders: Folders): string | undefined {
  const names = remotesByName(args);
  if (names.length === 0) return undefined;
  const places = gitFolders(args, folders)?.flatMap(withFoldersAbove);
  if (!places) return 'Git may take the name for a folder. Name the folder where it runs plainly';
  const name = names.find((name) =>
    places.some((place) => [name, `${name}.git`].some((n) => existsSync(join(place, n)))),
  );
  return name && `\`${name}\` is also the name of a folder here. Use the address of the remote`;
}
