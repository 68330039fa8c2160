import { existsSync, readdirSync, readFileSync, statSync, type Dirent } from 'node:fs';
import { homedir } from 'node:os';
import { basename, isAbsolute, join, sep } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { credentialFiles } from '../../credentials/index.ts';
import {
  escapeRegex,
  followLinks,
  isFolder,
  isProcessLink,
  isRegularFile,
  normalizePath,
  paths,
  withoutSecrets,
} from '../../utils/index.ts';
import { SECRET_NAME } from './environment-reads.ts';
import { CURRENT_FOLDER } from './possible-texts.ts';

/** What a path leads to: a guarded file, a folder that contains a guarded file at any depth, or neither. */
type PathTarget = 'file' | 'folder' | null;

/** The most folders that are listed for one call, because listing more would take seconds. */
const MAX_FOLDERS = 2000;

/**
 * The environment, memory and open files of a process, such as `/proc/1/environ`. They can contain the keys of the
 * application and the runtimes.
 */
const INSIDE_PROCESS = /^\/(?:proc\/[^/]+\/(?:task\/[^/]+\/)?(?:environ|mem|fd|map_files)(?:\/|$)|dev\/fd\/)/;
const ABOVE_PROCESS = /^\/proc(?:\/(?:\d+|(?:thread-)?self)(?:\/task(?:\/\d+)?)?)?$/;
/** Paths such as `/dev/stdin`, which lead to the streams of the process that opens them. They are not guarded. */
const OWN_STREAM = /^\/(?:dev\/(?:std(?:in|out|err)|fd\/[012])|proc\/self\/fd\/[012])$/;

/** Files of the home folder in which other programs store the user's keys. */
const KEY_FILES = [
  '.aws/credentials .azure/msal_token_cache.json .config/gcloud/application_default_credentials.json .kube/config',
  '.aws/sso/cache .aws/cli/cache .config/gcloud/credentials.db .config/gcloud/access_tokens.db',
  '.config/gcloud/legacy_credentials .vault-token .terraform.d/credentials.tfrc.json .config/rclone/rclone.conf',
  '.config/gh/hosts.yml .git-credentials .config/git/credentials .netrc .pgpass .docker/config.json',
  '.npmrc .yarnrc.yml .pypirc .pip/pip.conf .config/pip/pip.conf .cargo/credentials.toml .cargo/credentials',
  '.gem/credentials .bundle/config .composer/auth.json .config/composer/auth.json .hex/hex.config .m2/settings.xml',
  '.gradle/gradle.properties .nuget/NuGet/NuGet.Config .config/containers/auth.json .my.cnf .gnupg/private-keys-v1.d',
  '.claude/.credentials.json .codex/auth.json .copilot/config.json .config/github-copilot .config/glab-cli/config.yml',
  '.cache/huggingface/token .cache/huggingface/stored_tokens .config/hub .config/sops/age/keys.txt .config/doctl/config.yaml',
  '.azure/accessTokens.json .azure/service_principal_entries.json .s3cfg .boto .databrickscfg .fly/config.yml',
].flatMap((names) => names.split(' '));
const NO_SSH_KEY = /^(?:config.*|known_hosts.*|authorized_keys.*|environment|rc|.*\.pub)$/;

function keyFiles(): string[] {
  const sshKeys = list(join(homedir(), '.ssh')).filter(({ name }) => !NO_SSH_KEY.test(name));
  return [...KEY_FILES, ...sshKeys.map(({ name }) => `.ssh/${name}`)].map((file) => join(homedir(), file));
}

/**
 * Matches the usual names of files with a project's keys, such as `.env.local`. A folder can have such a name too, but
 * it contains Python packages and no keys.
 */
const PROJECT_KEYS = /^\.env(?:[.~].*)?$/i;
const MADE_TO_SHARE = /\.(?:dist|defaults?|example|sample|schema|template|tmpl|tpl)$/i;
/** Folders that are not searched for a project's keys, because their files do not belong to the user. */
const FOREIGN_FOLDER = /^(?:\.git|node_modules)$/;
/** One search for a project's keys looks into at most this many folders, and begins with the upper ones. */
const MAX_PROJECT_FOLDERS = 500;

function hasKeysName(path: string): boolean {
  const name = basename(path);
  return PROJECT_KEYS.test(name) && !MADE_TO_SHARE.test(name);
}

/**
 * Finds guarded files. These are files that an agent may read only with the user's permission, and in Explore mode not
 * at all:
 * - the application's stored credentials, because any program can compute the key that decrypts them
 * - on Linux, the files that show the inside of a process, such as `/proc/1/environ`
 * - only in Explore mode, the keys of other programs and of projects, because an agent there can send data to any web
 *   address without a question
 */
export class GuardedFiles {
  /** Two paths for each guarded file: the usual one, and the one after all links are followed. */
  readonly #files: string[];
  /** The numbers of the guarded files on their disks, because a hard link has the same number as its file. */
  readonly #ids: ReadonlySet<string>;
  readonly #isExplore: boolean;
  /** The folders whose links were followed before. */
  readonly #folders = new Map<string, string>();
  #listed = 0;

  constructor(isExplore: boolean) {
    this.#isExplore = isExplore;
    const files = [...credentialFiles(), ...(isExplore ? keyFiles() : [])];
    this.#files = [...new Set(files.flatMap((file) => [file, this.#follow(file)]))];
    this.#ids = new Set(files.flatMap((file) => idOf(file) ?? []));
  }

  /** Whether the limit of listed folders was exceeded, so that guarded files may have been missed. */
  get hasMore(): boolean {
    return this.#listed > MAX_FOLDERS;
  }

  /**
   * Checks whether a path or pattern leads to a guarded file or to a folder above one. A relative path starts in
   * `folder`.
   */
  find(path: string, folder: string): PathTarget {
    const targets = this.expand(path, folder).map((each) => this.#targetOf(each));
    return targets.find((target) => target === 'file') ?? targets.find((target) => target !== null) ?? null;
  }

  /**
   * Returns a file with a project's keys if the path or pattern leads to one. This is a file such as `.env`, or one of
   * the configuration files in `MAY_CONTAIN_KEYS` if it contains a key.
   */
  findProjectKeys(path: string, folder: string): string | undefined {
    return this.#isExplore ? this.expand(path, folder).find(leadsToProjectKeys) : undefined;
  }

  /**
   * Returns the files with a project's keys in a folder and below it. With `followsLinks`, this includes files and
   * folders that are reached through links, as in `grep -R`.
   */
  listProjectKeys(path: string, folder: string, followsLinks = false): string[] {
    const found: string[] = [];
    const linked = new Set<string | null>();
    const waiting = this.#isExplore ? this.expand(path, folder).filter(isFolder) : [];
    for (const { place, entries } of foldersIn(waiting, MAX_PROJECT_FOLDERS)) {
      // The real path is checked, because `folder` can be a link to `.git`, as in `grep -r x folder`. Its links are
      // followed once for each place and not for each file, which would take several times as long.
      const realPlace = this.#follow(place);
      for (const { entry, inside } of entries) {
        if (!entry.isDirectory() && hasKeys(entry.isFile() ? `${realPlace}/${entry.name}` : inside)) found.push(inside);
        if (entry.isDirectory() && !FOREIGN_FOLDER.test(entry.name)) waiting.push(inside);
        if (!followsLinks || !entry.isSymbolicLink()) continue;
        if (!hasKeysName(inside) && leadsToProjectKeys(inside)) found.push(inside);
        const target = followLinks(inside);
        if (!linked.has(target) && isFolder(inside)) waiting.push(inside); // only once, because links can form a loop
        linked.add(target);
      }
    }
    return found;
  }

  /** Returns the paths that match a pattern such as `~/.z*`. Omits files whose names show that they are not guarded. */
  expand(path: string, folder: string): string[] {
    return toAbsolute(path, folder)
      .flatMap((written) => paths.getReadings(written))
      .flatMap((reading) => {
        const [root = '', ...parts] = reading.split(sep === '\\' ? /[\\/]/ : '/');
        return parts.reduce((places, part) => places.flatMap((place) => this.#expandPart(place, part)), [root]);
      });
  }

  /**
   * Checks whether the shell can expand the pattern to a switch. For example, `*` becomes `-r` if the folder contains a
   * file named `-r`.
   */
  standsForSwitch(pattern: string, folder: string): boolean {
    return (
      /[*?[]/.test(pattern) &&
      list(folder).some(({ name }) => /^--?[a-z]\S*$/i.test(name) && toRegex(pattern).test(name))
    );
  }

  /** Checks whether a condition is true for every guarded file. */
  every(condition: (file: string) => boolean): boolean {
    return this.#files.every(condition);
  }

  /**
   * Checks whether a command that reads every file below the folder would also read a guarded file elsewhere. This
   * happens if the folder contains a link to a guarded file, or a file name that `xargs` splits into the path of one.
   */
  isNamedIn(path: string, folder: string): boolean {
    const waiting = toAbsolute(path, folder);
    for (const { entries } of foldersIn(waiting, MAX_FOLDERS)) {
      for (const { entry, inside } of entries) {
        if (entry.isDirectory()) waiting.push(inside);
        else if (entry.isSymbolicLink() && this.#isLinkToGuarded(inside)) return true;
        // `xargs` splits the name `a .env` at its space and reads the file `.env`. It also removes quotes from names.
        else if (/[\s"'\\]/.test(inside) && namesForXargs(inside).some((name) => this.#isGuarded(name, folder)))
          return true;
      }
    }
    return false;
  }

  #isGuarded(path: string, folder: string): boolean {
    if (this.find(path, folder) === 'file') return true;
    return hasKeysName(path) && this.findProjectKeys(path, folder) !== undefined;
  }

  /**
   * Checks whether a link leads to a guarded file. Ignores a link that is itself named `.env`, because
   * `listProjectKeys` finds it.
   */
  #isLinkToGuarded(path: string): boolean {
    return this.#targetOf(path) !== null || (this.#isExplore && !hasKeysName(path) && leadsToProjectKeys(path));
  }

  #expandPart(folder: string, part: string): string[] {
    if (!/[*?[]/.test(part)) return [`${folder}/${part}`];
    const pattern = toRegex(part);
    if (this.#listed++ > MAX_FOLDERS || isRegularFile(folder)) return [];
    const guardedNames = ['environ', 'mem', ...this.#files.map((file) => basename(file))];
    const isGuarded = this.#targetOf(folder) === 'file';
    const isOther = (entry: Dirent) =>
      entry.isFile() && !isGuarded && !guardedNames.includes(entry.name) && !checkForKeys(`${folder}/${entry.name}`);
    const isProjectKeys = ({ name }: Dirent) => this.#isExplore && hasKeysName(name);
    // In the shell, `*` does not match a name that starts with a dot, such as `.env`. Only a pattern that starts with a
    // dot, or with a variable of unknown value (written as `**`), matches such a name.
    const mayStartWithDot = !/^(?:\*(?!\*)|[?[])/.test(part);
    const isHidden = (entry: Dirent) => this.#isExplore && entry.isFile() && entry.name.startsWith('.');
    const names = list(folder)
      .filter((entry) => pattern.test(entry.name) && (mayStartWithDot || !isHidden(entry)))
      .filter((entry) => (isProjectKeys(entry) ? mayStartWithDot : !isOther(entry)))
      .map(({ name }) => name);
    // In quotes, `[a]` is itself a name. In some shells, `.*` also matches `..`.
    const others = this.#isExplore && part.includes('.') ? ['.', '..'].filter((name) => pattern.test(name)) : [];
    return [...new Set([part, ...names, ...others])].map((name) => `${folder}/${name}`);
  }

  #targetOf(path: string): PathTarget {
    const place = path.replace(/(?<!\/)\/+$/, '') || '/';
    if (OWN_STREAM.test(place)) return null;
    const file = this.#follow(place);
    const places = place === file ? [place] : [place, file];
    const isGuarded = (place: string) =>
      INSIDE_PROCESS.test(place) || this.#files.some((file) => pathStartsWith(place, file));
    // A link such as `/proc/self/cwd` can lead to a folder above any file. Only the program that opens the link knows
    // where it leads.
    const isUnknown = isProcessLink(file);
    if ((isUnknown && !isProcessLink(place)) || places.some(isGuarded) || this.#ids.has(idOf(file) ?? ''))
      return 'file';
    const isAbove = (place: string) =>
      ABOVE_PROCESS.test(place) || this.#files.some((file) => pathStartsWith(file, place) && existsSync(file));
    return isUnknown || places.some(isAbove) ? 'folder' : null;
  }

  /** Returns the path itself if its links form a circle, because no program can open it then. */
  #follow(path: string): string {
    return followLinks(path, this.#folders) ?? path;
  }
}

/**
 * Lists the content of the folders in `waiting`. The caller appends the folders that it finds to this list. So the upper
 * folders come first, before the limit ends the search.
 */
function* foldersIn(waiting: readonly string[], maxFolders: number) {
  for (const [index, place] of waiting.entries()) {
    if (index > maxFolders) return;
    yield { place, entries: list(place).map((entry) => ({ entry, inside: `${place}/${entry.name}` })) };
  }
}

function namesForXargs(path: string): string[] {
  return path.replace(/["'\\]/g, '').split(/\s+/);
}

function hasKeys(path: string): boolean {
  return hasKeysName(path) || containsKeys(path);
}

function leadsToProjectKeys(path: string): boolean {
  if (!existsSync(path) || isFolder(path)) return false;
  return [path, followLinks(path) ?? path].some(hasKeys);
}

/** Configuration files that contain keys only in some projects, and a check of their text for each. */
const MAY_CONTAIN_KEYS: [file: RegExp, hasKey: (text: string) => boolean][] = [
  // a token or password in the address of a remote, in a header that git sends, or in a setting of its own
  [
    /\/\.git\/config$|\/\.gitconfig$/,
    (text) =>
      /https?:\/\/(?:[^\s/@:]{20,}|[^\s/@:]*:[^\s/@]+)@|^\s*(?:extraheader|\w*(?:pass|password|secret|token))\s*=/im.test(
        text,
      ),
  ],
  // the settings of npm or Yarn, with a token that is not in a variable
  [/\/(?:\.npmrc|\.yarnrc\.yml)$/, (text) => /(?:_auth|_password|npmAuth)\w*["']?\s*[=:]\s*["']?[^\s"'$]/i.test(text)],
  // a source of a workspace, whose local server can get a token from its environment
  [/\/sources\/[^/]+\/config\.json$/, (text) => setsSecret(text, /"([^"\\]*)"\s*:\s*"[^"]/g)],
  // the startup files and the history of a shell, with a key for the environment
  [
    /\/(?:\.(?:envrc|profile|bash\w*|zsh\w*|zprofile|zlogin)|config\.fish)$/,
    (text) => setsSecret(text, /\b(\w+)=(?:["'][^"'$~/]{8}|[^\s"'$~/]{8})/g),
  ],
];

function checkForKeys(path: string): ((text: string) => boolean) | undefined {
  return MAY_CONTAIN_KEYS.find(([file]) => file.test(normalizePath(path)))?.[1];
}

function containsKeys(path: string): boolean {
  const hasKey = checkForKeys(path);
  try {
    return hasKey !== undefined && isRegularFile(path) && hasKey(readFileSync(path, 'utf8'));
  } catch {
    return false; // not readable, also not for the agent
  }
}

/** `setting` matches each setting in the text, with its name as the first group. */
function setsSecret(text: string, setting: RegExp): boolean {
  return withoutSecrets(text) !== text || [...text.matchAll(setting)].some(([, name = '']) => SECRET_NAME.test(name));
}

function list(folder: string): Dirent[] {
  try {
    return readdirSync(folder || '/', { withFileTypes: true });
  } catch {
    return []; // missing, not a folder, or not readable
  }
}

/** Returns two paths for a name such as `~ann`, because it can mean a home folder or, in quotes, a file. */
function toAbsolute(path: string, folder: string): string[] {
  if (path === '.') return [folder]; // `folder/.` would be a second path of the folder, which would be searched twice
  const expanded = path
    // `~-` and `~2` are earlier folders, which only the shell knows. So they are replaced by a link whose target is also
    // unknown here.
    .replace(/^~(?:-|[+-]?\d+)(?=\/|$)/, '/proc/self/cwd')
    .replaceAll(CURRENT_FOLDER, () => folder) // also inside a word, as in `/$PWD/a`
    // Only the shell can resolve `~ann`, so the user's own home folder is assumed.
    .replace(/^~[^/\\]*/, () => homedir());
  return [...new Set([path, expanded])].map((written) => (isAbsolute(written) ? written : `${folder}/${written}`));
}

/** Returns the number of a file on its disk, or null for a missing file. */
function idOf(path: string): string | null {
  try {
    const stats = statSync(path, { bigint: true, throwIfNoEntry: false });
    return stats ? `${stats.dev} ${stats.ino}` : null;
  } catch {
    return null; // not readable
  }
}

/**
 * Converts a shell pattern to a regular expression. `*` also matches names that start with a dot, as in some shells.
 */
export function toRegex(pattern: string): RegExp {
  const source = pattern
    .split(/(\*+|\?|\[(?:\[:\w+:\]|.)(?:\[:\w+:\]|[^\]])*\])/)
    .map((piece, index) => (index % 2 === 0 ? escapeRegex(piece) : piece.startsWith('*') ? '.*' : '.'))
    .join('');
  return new RegExp(`^${source}$`, 'is');
}
