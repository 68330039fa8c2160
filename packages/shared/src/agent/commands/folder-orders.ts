import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { followLinks, normalizePath, paths } from '../../utils/index.ts';
import { remotesByName, skipGitSwitches } from './programs/index.ts';
import type { Word } from './words.ts';

// Some programs that only read take orders from files of the folder in which they run, or of one above it, and run what
// these name. A cloned folder may be a stranger's.

/** Where a command may be run: a `cd` before it may have failed, or stood in a subshell. Null when nobody can say. */
export type Folders = readonly string[] | null;

const MAX_FOLDERS = 64;

const PACKAGE_MANAGER = /^\.(?:npmrc|yarnrc(?:\.yml)?|corepack\.env|pnpmfile\..*)$|^pnpm-workspace\.yaml$/i;
const RUST = /^(?:\.cargo|rust-toolchain(?:\.toml)?)$/i;

const ORDER_FILES = new Map(
  Object.entries({
    npm: PACKAGE_MANAGER,
    yarn: PACKAGE_MANAGER,
    pnpm: PACKAGE_MANAGER,
    cargo: RUST,
    rustc: RUST,
    dotnet: /^global\.json$/i,
    bundle: /^(?:Gemfile|gems\.rb|\.bundle)$/i,
    composer: /^composer\.json$/i,
    go: /^\.hg$/i, // to tell a program's version, it runs Mercurial, which obeys the configuration in there
  }),
);

/** To print their help, these look at no file of the folder. */
const EXPLAINS_ITSELF_ALONE = new Set(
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
 * What no program takes orders from. Build and test tools load their own files even to print their help, which may list
 * the project's tasks, and any other file can be one of them: `SConstruct`, `premake5.lua`.
 */
const NO_ORDERS = new RegExp(
  `^(?:${[
    '\\.git(?:ignore|attributes)?|\\.DS_Store|(?:readme|license|licence|copying|changelog|authors|notice)(?:\\..*)?',
    '.*\\.(?:md|txt|rst|adoc|pdf|docx?|xlsx?|pptx?|csv|tsv|log|html?|css|png|jpe?g|gif|webp|svg|ico|mp[34]|mov|wav|zip)',
  ].join('|')})$`,
  'i',
);

const VERSION_FILES =
  '.tool-versions .ruby-version .node-version .python-version .go-version .java-version .php-version';

/** Files that many projects have, and that start something only when they say so. */
const ORDER_TEXTS = [
  // Version managers take a path for a version, and run what lies there.
  ...VERSION_FILES.split(' ').map((file) => ({
    command:
      /^(?:node|p?npm|yarn|bun|python3?|pip3?|ruby|gem|bundle|go|rustc|cargo|java|dotnet|php|composer|perl) |--help$/,
    file,
    text: /path:|\.\.\//,
  })),
  // The project chooses a newer Yarn, which lacks these commands: it runs the project's script of that name.
  { command: /^yarn (?:list|outdated|audit)\b/, file: 'package.json', text: /packageManager|volta|\\u00[4-7]/ },
  // It loads the hooks of the packages that are named there.
  { command: /^pnpm /, file: 'package.json', text: /configDependencies|\\u00[4-7]/ },
];
const MAX_TEXT_SIZE = 1_000_000;

/** Whether some program takes orders from a file or folder of this name. */
export function isOrderFile(name: string): boolean {
  return (
    [...ORDER_FILES.values()].some((names) => names.test(name)) ||
    ORDER_TEXTS.some(({ file }) => file === name.toLowerCase())
  );
}

/** Who allows `npm run lint` by a rule of their own means to run the project's code. */
const ONLY_LOOKS =
  /^(?:-.*|ls|list|view|info|show|outdated|audit|search|explain|why|config|licenses|tree|metadata|pkgid|verify-project|version|freeze|dependency|environment|mod|pm)$/s;

/** The folders after a simple command. */
export function foldersAfter([program, target, ...rest]: readonly Word[], folders: Folders): Folders {
  if (program?.text !== 'cd' || !folders) return folders;
  if (!target) return [...folders, homedir()];
  const entered = rest.length > 0 || folders.length > MAX_FOLDERS ? null : enter(target, folders);
  return entered && [...new Set([...folders, ...entered])];
}

function enter(target: Word, folders: readonly string[]): Folders {
  // `-` and `~name` are folders that only the shell knows.
  if (!target.isExact || /^(?:-|~[^/])/.test(target.text)) return null;
  // In quotes it is a folder of this name.
  const named = [target.text, paths.expandTilde(target.text)];
  return folders.flatMap((folder) => named.flatMap((path) => reachedBy(path, folder)));
}

/** The shell takes `link/../x` for `x`. Where there is none, it follows the link and goes up from there. */
function reachedBy(path: string, folder: string): string[] {
  return [resolve(folder, path), followLinks(isAbsolute(path) ? path : `${folder}/${path}`) ?? folder];
}

const RUNS_GIT = /^(?:git|gh|go)$/;

/**
 * What speaks against running git in these folders, whatever its arguments are. A file `.git` names the repository whose
 * configuration git obeys. Git itself writes such files for linked worktrees and submodules. Any other one may lead to a
 * repository that a stranger has made of ordinary files.
 */
export function objectToGitFile(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = nameOf(program);
  if (!RUNS_GIT.test(name)) return undefined;
  const places = name === 'git' ? gitFolders(args, folders) : folders;
  if (!places) return `\`${program}\` runs programs that the repository names. Name the folder where it runs plainly`;
  const file = places.map(findGitFile).find((found) => found !== undefined && !leadsIntoRepository(found));
  return file && `\`${file}\` leads git to a repository that may run something. Read the project's files instead`;
}

/** The folders from which git looks for its repository. */
function gitFolders(args: readonly Word[], folders: Folders): Folders {
  const switches = args.slice(0, args.length - skipGitSwitches(args).length);
  const targets = switches.filter((_, index) => switches[index - 1]?.text === '-C');
  return targets.reduce<Folders>((places, target) => places && enter(target, places), folders);
}

/** The file `.git` that git finds first, if it finds no folder of that name before. */
function findGitFile(start: string): string | undefined {
  for (const folder of withFoldersAbove(followLinks(start) ?? start)) {
    const path = join(folder, '.git');
    if (existsSync(join(path, 'HEAD'))) return undefined;
    if (statSync(path, { throwIfNoEntry: false })?.isFile()) return path;
  }
  return undefined;
}

/** Neither a clone nor a download can bring a folder `.git` along, so what lies in one was made by git. */
function leadsIntoRepository(gitFile: string): boolean {
  const target = /^gitdir: (.+?)[\r\n]*$/s.exec(readFileSync(gitFile, 'utf8'))?.[1];
  const folder = target && followLinks(isAbsolute(target) ? target : `${dirname(gitFile)}/${target}`);
  return !!folder && /\/\.git\/(?:worktrees|modules)\/./.test(normalizePath(folder));
}

/** What speaks against running a reading command in these folders. */
export function objectToFolders(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = nameOf(program);
  const toRemotes = name === 'git' ? objectToRemotes(args, folders) : undefined;
  if (toRemotes) return toRemotes;
  const isHelp = args.at(-1)?.text === '--help';
  if (!isHelp && !ONLY_LOOKS.test(args[0]?.text ?? '')) return undefined;
  const orderFiles = ORDER_FILES.get(name);
  const isUnknown = isHelp && !orderFiles && !EXPLAINS_ITSELF_ALONE.has(name);
  const givesOrders = (file: string) => orderFiles?.test(file) ?? (isUnknown && !NO_ORDERS.test(file));
  const command = [name, ...args.map(({ text }) => text)].join(' ');
  const texts = ORDER_TEXTS.filter((row) => row.command.test(command));
  const takesOrders = isUnknown || orderFiles !== undefined;
  if (!folders) {
    return takesOrders
      ? `\`${program}\` takes orders from files of the folder where it runs. Name that folder plainly`
      : undefined;
  }
  if (!takesOrders && texts.length === 0) return undefined;
  const file = folders
    .flatMap(withFoldersAbove)
    .flatMap((folder) => [
      ...(takesOrders ? listFiles(folder).filter(givesOrders) : []).map((file) => join(folder, file)),
      ...texts.filter(({ file, text }) => maySay(join(folder, file), text)).map(({ file }) => join(folder, file)),
    ])
    .at(0);
  return file && `\`${program}\` may run what \`${file}\` names. Read the project's files instead`;
}

/** Git takes a name that is no remote's for a folder, and obeys the configuration in it. */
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

/** Up to the home folder: what lies there and above is the user's own. */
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
    return []; // missing, or closed to the user
  }
}

function maySay(file: string, text: RegExp): boolean {
  try {
    const entry = statSync(file);
    return entry.isFile() && (entry.size > MAX_TEXT_SIZE || text.test(readFileSync(file, 'utf8')));
  } catch {
    return false; // missing, or closed to the program too
  }
}
