import { existsSync, readdirSync, type Dirent } from 'node:fs';
import { homedir } from 'node:os';
import { basename, isAbsolute, join } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { credentialFiles } from '../../credentials/index.ts';
import { escapeRegex, followLinks, isFolder, normalizePath } from '../../utils/index.ts';

/** What a path leads to: a guarded file, or a folder somewhere above one. */
export type Reach = 'file' | 'folder' | null;

/** How many folders are listed for one call. More would take seconds. */
const MAX_FOLDERS = 2000;

/** Environment, memory and open files of a process. Those of the application and the runtimes hold keys. */
const INSIDE_PROCESS = /^\/proc\/[^/]+\/(?:task\/[^/]+\/)?(?:environ|mem|fd|map_files)(?:\/|$)/;
const ABOVE_PROCESS = /^\/proc(?:\/(?:\d+|(?:thread-)?self)(?:\/task(?:\/\d+)?)?)?$/;
/** They lead into the process that opens them. */
const OWN_STREAM = /^\/(?:dev\/(?:std(?:in|out|err)|fd\/\d+)|proc\/self\/fd\/\d+)$/;

/** Files of the home folder in which other programs keep the user's keys. */
const KEY_FILES = [
  '.aws/credentials .azure/msal_token_cache.json .config/gcloud/application_default_credentials.json .kube/config',
  '.config/gh/hosts.yml .git-credentials .netrc .npmrc .pypirc .docker/config.json .gnupg/private-keys-v1.d',
  '.claude/.credentials.json .codex/auth.json .copilot/config.json',
].flatMap((names) => names.split(' '));
const NO_SSH_KEY = /^(?:config.*|known_hosts.*|authorized_keys.*|environment|rc|.*\.pub)$/;

function keyFiles(): string[] {
  const sshKeys = list(join(homedir(), '.ssh')).filter(({ name }) => !NO_SSH_KEY.test(name));
  return [...KEY_FILES, ...sshKeys.map(({ name }) => `.ssh/${name}`)].map((file) => join(homedir(), file));
}

/** By wide convention, a file of such a name holds the keys of a project. A folder of this name holds Python packages. */
const PROJECT_KEYS = /^\.env(?:[.~].*)?$/i;
const MADE_TO_SHARE = /\.(?:dist|defaults?|example|sample|schema|template|tmpl|tpl)$/i;
/** Their files are none of the user's. */
const FOREIGN_FOLDER = /^(?:\.git|node_modules)$/;
/** Of a larger project only the upper folders are searched for such files. */
const MAX_PROJECT_FOLDERS = 500;

function hasKeysName(path: string): boolean {
  const name = basename(path);
  return PROJECT_KEYS.test(name) && !MADE_TO_SHARE.test(name);
}

/**
 * The files that no agent reads without a question, in no mode. The key of the stored credentials is made of what every
 * program can read, so whoever gets the bytes has the secrets. Linux also shows the inside of processes as files.
 * Explore mode guards the keys of other programs and of projects too, because there an agent can fetch any web address
 * unasked. In the other modes such files are part of ordinary work.
 */
export class GuardedFiles {
  /** As they are named, and where links lead from there. */
  readonly #files: string[];
  readonly #isExplore: boolean;
  #listed = 0;

  constructor(isExplore: boolean) {
    this.#isExplore = isExplore;
    const files = [...credentialFiles(), ...(isExplore ? keyFiles() : [])];
    this.#files = files.flatMap((file) => [file, followLinks(file) ?? file]);
  }

  /** Whether patterns stand for more than was looked at. */
  get hasMore(): boolean {
    return this.#listed > MAX_FOLDERS;
  }

  /** What a path or a pattern leads to from a folder, through any link. */
  find(path: string, folder: string): Reach {
    const reached = this.expand(path, folder).map((each) => this.#reachOf(each));
    return reached.find((reach) => reach === 'file') ?? reached.find((reach) => reach !== null) ?? null;
  }

  /** The file with a project's keys that a path or a pattern leads to. */
  findProjectKeys(path: string, folder: string): string | undefined {
    return this.#isExplore ? this.expand(path, folder).find(leadsToProjectKeys) : undefined;
  }

  /** The files with a project's keys in a folder and below it, and the links to them when the search follows links. */
  listProjectKeys(path: string, folder: string, followsLinks = false): string[] {
    const found: string[] = [];
    const linked = new Set<string | null>();
    const waiting = this.#isExplore ? this.expand(path, folder).filter(isFolder) : [];
    // The list grows meanwhile, so that the upper folders come first.
    for (const [index, place] of waiting.entries()) {
      if (index > MAX_PROJECT_FOLDERS) break;
      for (const entry of list(place)) {
        const inside = `${place}/${entry.name}`;
        if (!entry.isDirectory() && hasKeysName(inside)) found.push(inside);
        if (entry.isDirectory() && !FOREIGN_FOLDER.test(entry.name)) waiting.push(inside);
        if (!followsLinks || !entry.isSymbolicLink()) continue;
        if (!hasKeysName(inside) && leadsToProjectKeys(inside)) found.push(inside);
        const target = followLinks(inside);
        if (!linked.has(target) && isFolder(inside)) waiting.push(inside); // A link may lead up, and so to itself.
        linked.add(target);
      }
    }
    return found;
  }

  /** The paths that a pattern stands for, without those that can be no guarded file. */
  expand(path: string, folder: string): string[] {
    const [root = '', ...parts] = toAbsolute(path, folder).split('/');
    return parts.reduce((places, part) => places.flatMap((place) => this.#expandPart(place, part)), [root]);
  }

  /** Whether the shell makes a switch of a pattern, because a file there has such a name. */
  standsForSwitch(pattern: string, folder: string): boolean {
    return (
      /[*?[]/.test(pattern) &&
      list(folder).some(({ name }) => /^--?[a-z]\S*$/i.test(name) && toRegex(pattern).test(name))
    );
  }

  /** Whether a pattern may stand for the name of a guarded file. */
  hasName(pattern: string): boolean {
    return this.#files.some((file) => toRegex(pattern).test(basename(file)));
  }

  /** Whether `xargs`, or a search that follows links, gets from the names in a folder to a guarded file. */
  isNamedIn(path: string, folder: string): boolean {
    const waiting = [toAbsolute(path, folder)];
    // The list grows meanwhile, so that the upper folders come first.
    for (const [index, place] of waiting.entries()) {
      if (index > MAX_FOLDERS) break;
      for (const entry of list(place)) {
        const inside = `${place}/${entry.name}`;
        if (entry.isDirectory()) waiting.push(inside);
        else if (entry.isSymbolicLink() && this.#isLinkToGuarded(inside)) return true;
        // `xargs` makes several names of one with blanks, and takes quotes away.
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

  /** A link that has the name of a file with a project's keys is found as such a file. */
  #isLinkToGuarded(path: string): boolean {
    return this.#reachOf(path) !== null || (this.#isExplore && !hasKeysName(path) && leadsToProjectKeys(path));
  }

  #expandPart(folder: string, part: string): string[] {
    if (!/[*?[]/.test(part)) return [`${folder}/${part}`];
    const pattern = toRegex(part);
    if (this.#listed++ > MAX_FOLDERS) return [];
    const names = ['environ', 'mem', ...this.#files.map((file) => basename(file))];
    const isGuarded = this.#reachOf(folder) === 'file';
    const isOther = (entry: Dirent) => entry.isFile() && !isGuarded && !names.includes(entry.name);
    const isProjectKeys = ({ name }: Dirent) => this.#isExplore && hasKeysName(name);
    // The shell finds such a file only by a pattern that begins with a dot, or with something unknown.
    const mayStartWithDot = !/^(?:\*(?!\*)|[?[])/.test(part);
    return list(folder)
      .filter((entry) => pattern.test(entry.name) && (isProjectKeys(entry) ? mayStartWithDot : !isOther(entry)))
      .map(({ name }) => `${folder}/${name}`);
  }

  #reachOf(path: string): Reach {
    const place = path || '/';
    if (OWN_STREAM.test(place)) return null;
    // To follow the links of a path that leads nowhere takes long, and there are many such words.
    const places = existsSync(place) ? [place, followLinks(place) ?? place] : [place];
    const isGuarded = (place: string) =>
      INSIDE_PROCESS.test(place) || this.#files.some((file) => pathStartsWith(place, file));
    if (places.some(isGuarded)) return 'file';
    const isAbove = (place: string) =>
      ABOVE_PROCESS.test(place) || this.#files.some((file) => pathStartsWith(file, place) && existsSync(file));
    return places.some(isAbove) ? 'folder' : null;
  }
}

function namesForXargs(path: string): string[] {
  return path.replace(/["'\\]/g, '').split(/\s+/);
}

function leadsToProjectKeys(path: string): boolean {
  if (!existsSync(path) || isFolder(path)) return false;
  return hasKeysName(path) || hasKeysName(followLinks(path) ?? path);
}

function list(folder: string): Dirent[] {
  try {
    return readdirSync(folder || '/', { withFileTypes: true });
  } catch {
    return []; // missing, no folder, or closed to the user
  }
}

function toAbsolute(path: string, folder: string): string {
  const written = normalizePath(path)
    // Both are names for the current folder of a program.
    .replace(/^(?:~\+|\/proc\/[^/]+\/cwd)(?=\/|$)/, () => folder)
    // Who `~ann` is, only the shell knows.
    .replace(/^~[^/]*/, () => homedir());
  return isAbsolute(written) ? written : `${normalizePath(folder)}/${written}`;
}

/** `*` also stands for names that begin with a dot, as some shells have it. */
export function toRegex(pattern: string): RegExp {
  const source = pattern
    .split(/(\*+|\?|\[(?:\[:\w+:\]|.)(?:\[:\w+:\]|[^\]])*\])/)
    .map((piece, index) => (index % 2 === 0 ? escapeRegex(piece) : piece.startsWith('*') ? '.*' : '.'))
    .join('');
  return new RegExp(`^${source}$`, 'is');
}
