import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { followLinks, normalizePath, paths } from '../../utils/index.ts';
import { remotesByName, skipGitSwitches } from './programs/index.ts';
import type { Word } from './words.ts';

// Some programs run commands from a file in their folder or in a folder above it, even when they only print
// information. For example, `yarn list` runs the program that `.yarnrc.yml` names. This module calls such a file a
// startup file. It is dangerous because the folder may be a clone of a stranger's project.

/**
 * The folders in which a command may run. There can be several, because a `cd` before it may have failed or may have
 * run in a subshell. Null if the folder is unknown.
 */
export type Folders = readonly string[] | null;

const MAX_FOLDERS = 64;

const PACKAGE_MANAGER = /^\.(?:npmrc|yarnrc(?:\.yml)?|corepack\.env|pnpmfile\..*)$|^pnpm-workspace\.yaml$/i;
const RUST = /^(?:\.cargo|rust-toolchain(?:\.toml)?)$/i;

const STARTUP_FILES = new Map(
  Object.entries({
    npm: PACKAGE_MANAGER,
    yarn: PACKAGE_MANAGER,
    pnpm: PACKAGE_MANAGER,
    cargo: RUST,
    rustc: RUST,
    dotnet: /^global\.json$/i,
    bundle: /^(?:Gemfile|gems\.rb|\.bundle)$/i,
    composer: /^composer\.json$/i,
    go: /^\.hg$/i, // `go version` runs Mercurial, which uses the configuration in this folder
  }),
);

/** Programs that read no file in the current folder when they print their help. */
const HELP_READS_NO_FILES = new Set(
  [
    'git gh docker docker-compose podman kubectl helm terraform aws az gcloud systemctl journalctl brew apt apt-get dpkg',
    'go pip pip3 python python3 node deno ruby perl java javac gcc g++ clang make cmake ninja',
    'ls cat head tail less more find fd locate grep rg ag ack sed awk gawk sort uniq cut tr wc tee xargs column diff cmp',
    'comm paste join split stat file du df tree touch mkdir rmdir rm cp mv ln chmod chown date env printenv echo printf',
    'basename dirname realpath readlink seq sleep timeout whoami id uname hostname uptime free ps top htop kill pkill',
    'tar zip unzip gzip gunzip bzip2 xz zstd jq yq base64 md5sum sha1sum sha256sum od xxd hexdump strings patch bat fzf',
    'curl wget ssh scp sftp rsync ping dig host nslookup netstat ss ip lsof openssl gpg',
    'ffmpeg ffprobe convert magick identify pandoc pdftotext pdfinfo sqlite3 psql mysql redis-cli',
    'uv uvx rustup tsc ollama tmux vim nvim nano',
  ].flatMap((names) => names.split(' ')),
);

/**
 * Matches files from which no program runs commands, such as `README.md`. An unknown program may run commands from any
 * other file, even when it only prints its help. For example, some build tools first run the project's `SConstruct` or
 * `premake5.lua`, because the help can list the project's tasks.
 */
const NO_STARTUP_FILES = new RegExp(
  `^(?:${[
    '\\.git(?:ignore|attributes)?|\\.DS_Store|(?:readme|license|licence|copying|changelog|authors|notice)(?:\\..*)?',
    '.*\\.(?:md|txt|rst|adoc|pdf|docx?|xlsx?|pptx?|csv|tsv|log|html?|css|png|jpe?g|gif|webp|svg|ico|mp[34]|mov|wav|zip)',
  ].join('|')})$`,
  'i',
);

const VERSION_FILES =
  '.tool-versions .ruby-version .node-version .python-version .go-version .java-version .php-version';

/** Files that many projects have. Programs run commands from such a file only if it contains a certain text. */
const COMMON_STARTUP_FILES = [
  // Version managers accept a path instead of a version, and run the program at that path.
  ...VERSION_FILES.split(' ').map((file) => ({
    command:
      /^(?:node|p?npm|yarn|bun|python3?|pip3?|ruby|gem|bundle|go|rustc|cargo|java|dotnet|php|composer|perl) |--help$/,
    file,
    text: /path:|\.\.\//,
  })),
  // The project can require a newer Yarn, which lacks these commands and runs the project's script of the same name.
  { command: /^yarn (?:list|outdated|audit)\b/, file: 'package.json', text: /packageManager|volta|\\u00[4-7]/ },
  // pnpm loads the hooks of the packages that `configDependencies` lists.
  { command: /^pnpm /, file: 'package.json', text: /configDependencies|\\u00[4-7]/ },
];
const MAX_TEXT_SIZE = 1_000_000;

/** Checks whether any program runs commands from a file or folder of this name, such as `.yarnrc.yml`. */
export function isStartupFile(name: string): boolean {
  return (
    [...STARTUP_FILES.values()].some((names) => names.test(name)) ||
    COMMON_STARTUP_FILES.some(({ file }) => file === name.toLowerCase())
  );
}

/**
 * Subcommands that only read. Any other subcommand, such as `npm run lint`, runs only if the user has written a
 * permission rule for it. With that rule, the user accepts that the project's code runs.
 */
const READING_SUBCOMMAND =
  /^(?:-.*|ls|list|view|info|show|outdated|audit|search|explain|why|config|licenses|tree|metadata|pkgid|verify-project|version|freeze|dependency|environment|mod|pm)$/s;

/** Returns the folders in which the commands after this one may run. Only `cd` changes them. */
export function foldersAfter([program, target, ...rest]: readonly Word[], folders: Folders): Folders {
  if (program?.text !== 'cd' || !folders) return folders;
  if (!target) return [...folders, homedir()];
  const entered = rest.length > 0 || folders.length > MAX_FOLDERS ? null : enter(target, folders);
  return entered && [...new Set([...folders, ...entered])];
}

function enter(target: Word, folders: readonly string[]): Folders {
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

const RUNS_GIT = /^(?:git|gh|go)$/;

/**
 * Returns a reason not to run git in these folders, whatever its arguments are. A file named `.git` contains the path
 * of a repository, and git runs programs from that repository's configuration. Git creates such files only for linked
 * worktrees and submodules. Any other one can lead to a repository that a stranger has put among ordinary files.
 */
export function objectToGitFile(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = nameOf(program);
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
  return !!folder && /\/\.git\/(?:worktrees|modules)\/./.test(normalizePath(folder));
}

/**
 * Checks a command that only reads. Returns a reason not to run it in these folders, for example because one of them
 * contains a startup file.
 */
export function objectToFolders(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = nameOf(program);
  const toRemotes = name === 'git' ? objectToRemotes(args, folders) : undefined;
  if (toRemotes) return toRemotes;
  const isHelp = args.at(-1)?.text === '--help';
  if (!isHelp && !READING_SUBCOMMAND.test(args[0]?.text ?? '')) return undefined;
  const startupFiles = STARTUP_FILES.get(name);
  const isUnknown = isHelp && !startupFiles && !HELP_READS_NO_FILES.has(name);
  const isStartup = (file: string) => startupFiles?.test(file) ?? (isUnknown && !NO_STARTUP_FILES.test(file));
  const command = [name, ...args.map(({ text }) => text)].join(' ');
  const texts = COMMON_STARTUP_FILES.filter((row) => row.command.test(command));
  const readsStartupFiles = isUnknown || startupFiles !== undefined;
  if (!folders) {
    return readsStartupFiles
      ? `\`${program}\` takes orders from files of the folder where it runs. Name that folder plainly`
      : undefined;
  }
  if (!readsStartupFiles && texts.length === 0) return undefined;
  const file = folders
    .flatMap(withFoldersAbove)
    .flatMap((folder) => [
      ...(readsStartupFiles ? listFiles(folder).filter(isStartup) : []).map((file) => join(folder, file)),
      ...texts.filter(({ file, text }) => mayContain(join(folder, file), text)).map(({ file }) => join(folder, file)),
    ])
    .at(0);
  return file && `\`${program}\` may run what \`${file}\` names. Read the project's files instead`;
}

/**
 * Refuses the name of a remote that is also the name of a folder. If git does not know the remote, it uses the folder
 * as a repository and runs programs from its configuration.
 */
function objectToRemotes(args: readonly Word[], folders: Folders): string | undefined {
  const names = remotesByName(args);
  if (names.length === 0) return undefined;
  const places = gitFolders(args, folders)?.flatMap(withFoldersAbove);
  if (!places) return 'Git may take the name for a folder. Name the folder where it runs plainly';
  const name = names.find((name) =>
    places.some((place) => [name, `${name}.git`].some((n) => existsSync(join(place, n)))),
  );
  return name && `\`${name}\` is also the name of a folder here. Use the address of the remote`;
}

function nameOf(program: string): string {
  return program.replace(/^.*\//s, '').toLowerCase();
}

/**
 * Returns the folder and the folders above it that may belong to a stranger's project. Stops before the home folder,
 * because that folder and those above it belong to the user.
 */
function withFoldersAbove(start: string): string[] {
  const folders: string[] = [];
  for (let folder of new Set([start, followLinks(start) ?? start])) {
    for (; folder !== dirname(folder) && !pathStartsWith(homedir(), folder); folder = dirname(folder))
      folders.push(folder);
  }
  return folders;
}

function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // the folder is missing or not readable
  }
}

function mayContain(file: string, text: RegExp): boolean {
  try {
    const entry = statSync(file);
    return entry.isFile() && (entry.size > MAX_TEXT_SIZE || text.test(readFileSync(file, 'utf8')));
  } catch {
    return false; // missing or unreadable, so the command cannot read it either
  }
}
