import { basename } from 'node:path';
import { isFolder } from '../../utils/index.ts';
import { readArguments } from './arguments.ts';
import { findExploreRead, type GuardedRead } from './explore-reads.ts';
import { readsOf, SEARCH_SWITCHES, searchedPlaces } from './file-reads.ts';
import type { GuardedFiles } from './guarded-files.ts';
import { ANY_TEXT, hasMoreTexts, namesUnknownVariable } from './possible-texts.ts';
import type { Shell } from './redirections.ts';
import { MAX_FOLDERS, resolveScript } from './resolved-script.ts';

// Checks whether a command reads a guarded file. The command may name the file, as in `cat ~/.netrc`, or search a
// folder above it, as in `grep -r x ~`. A script in Python, for example, could also compute the name, but Explore mode
// allows no such script.

/**
 * Returns the secrets that a command would read, or null. In Explore mode, this includes every file whose name is
 * unknown before the command runs, as in `cat ${X%.md}`.
 */
export function findGuardedRead(command: string, shell: Shell, cwd: string, isExplore: boolean): GuardedRead | null {
  const { script, variables, files, folders, expand, namesOf } = resolveScript(command, shell, cwd, isExplore);
  const { words, patterns, inputs } = script;
  const calls = script.commands.map((command) => command.map(({ text }) => text));
  // In `xargs -I% cat a/%`, the placeholder is `%`. It can become any name, because `xargs` replaces it by each name in
  // its input.
  const placeholder = calls.flatMap((call) =>
    call[0] === 'xargs' ? (/ -I ?(\S+)/.exec(call.join(' '))?.[1] ?? []) : [],
  )[0];

  const texts = placeholder ? words.map((word) => word.replaceAll(placeholder, ANY_TEXT)) : words;
  const named = namesOf(texts).find((name) => folders.some((folder) => files.find(name, folder) === 'file'));
  if (named !== undefined) return { kind: 'keys', words: named };
  const isCut = files.hasMore || folders.length > MAX_FOLDERS || patterns.some((word) => hasMoreTexts(word, variables));
  if (isExplore && isCut) return { kind: 'keys', words: command };
  const listsFiles = calls.slice(1).some(([program = '']) => TAKES_NAMES.test(basename(program)));
  // Outside Explore mode, a search is allowed if it cannot show the content of a guarded file. Explore mode refuses it,
  // because it could still report whether the content matches, or find a link that has another name.
  const cannotShow = (call: string[]) => looksForOthers(call, files) || (!listsFiles && hidesBytes(call));
  const search = calls.find((written) => {
    const call = expand(written);
    if (!isExplore && cannotShow(call)) return false;
    // A variable can become no word or several words. So in a command with a variable, it is uncertain which words are
    // the folders to search.
    const isPlain = !written.some((word) => /\$[^\s)|/]|`/.test(word));
    return searchesAbove(call, folders, files, { listsFiles, isPlain });
  });
  if (search) return { kind: 'keys', words: search.join(' ') };
  if (!isExplore) return null;

  const quoting = calls.find(([program = '']) => QUOTES_PROJECT.test(basename(program)));
  if (quoting && [...new Set([cwd, ...folders])].some((folder) => files.isNamedIn('.', folder))) {
    return { kind: 'keys', words: quoting.join(' ') };
  }
  const shown = findExploreRead(script, { files, folders, variables, shell, placeholder, listsFiles });
  if (shown) return shown;
  const unknown = patterns.filter((word) => CHANGED_VALUE.test(word) || namesUnknownVariable(word, variables));
  const isSwitch = (word: string) => folders.some((folder) => files.standsForSwitch(word, folder));
  const computed = calls.find(
    (call) =>
      call.some((word) => patterns.includes(word) && isSwitch(word)) ||
      computesNames(call, calls, inputs.length > 0, unknown),
  );
  return computed ? { kind: 'keys', words: computed.join(' ') } : null;
}

const SEARCHES_TEXT = /^(?:[efz]?grep|rgrep|rg|ag|ack|select-string|sls)$/i;
const READS_FOLDERS = /^(?:diff|tar|zip|7z|compress-archive)$/i;
/**
 * Programs that read files of the project which the command does not name, and quote them in error messages. For
 * example, `cargo` reads `Cargo.toml`, which a stranger's project can make a link to the user's `.env`.
 */
const QUOTES_PROJECT = /^(?:bun|bundle|cargo|composer|docker(?:-compose)?|go)$/;
/**
 * Commands that read every file in their arguments except the last one, which is the target. `ln` and `mv` count too,
 * because a later command can read the file under the new name.
 */
const COPIES = /^(?:cp|ln|mv|rsync|scp|copy-item|move-item)$/i;
const READS_EACH = /^(?:-exec(?:dir)?|-ok(?:dir)?|--exec(?:-batch)?)$/;
/** Commands that can read the files which a previous command lists, as in `find . | xargs cat`. */
const TAKES_NAMES = /^(?:xargs|parallel|read|cpio|get-content|gc|select-string|sls)$/i;
const FOLLOWS_LINKS = /^(?:-\w*[LR]\w*|--(?:follow|dereference.*))$/;

/** Checks whether the command reads the files of a folder that contains a guarded file. */
function searchesAbove(
  call: string[],
  folders: readonly string[],
  files: GuardedFiles,
  { listsFiles, isPlain }: { listsFiles: boolean; isPlain: boolean },
): boolean {
  const runsEach = /^fd(?:find)?$/.test(call[0] ?? '') ? /^-\w*[xX]$|^--exec/ : READS_EACH;
  const readsEach = (listsFiles && call[0] !== 'xargs') || call.some((word) => runsEach.test(word));
  const reads = (word: string) => [SEARCHES_TEXT, READS_FOLDERS, COPIES].some((names) => names.test(basename(word)));
  const start = readsEach ? 0 : Math.max(0, call.findIndex(reads));
  const program = basename(call[start] ?? '');
  const args = call.slice(start + 1);
  // The reader for git knows the switches of `git grep`. Before other programs, words such as `sudo` are skipped.
  const search = readsOf(call[0] === 'git' ? call : call.slice(start), listsFiles);
  const isSearch = SEARCHES_TEXT.test(program);
  const named = isSearch ? search.files : readsEach || reads(program) ? placesOf(program, args) : [];
  const namesPlaces = program === 'find' ? /^[^-(!]/.test(args[0] ?? '') : isSearch && named.length > 0;
  const isHere = !(isPlain && namesPlaces) && (readsEach || (isSearch && search.folders.length > 0));
  const places = [...new Set([...(isHere ? ['.'] : []), ...named, ...search.folders])];
  const followsLinks = readsEach || search.followsLinks || args.some((arg) => FOLLOWS_LINKS.test(arg));
  return folders.some((folder) => {
    if (places.some((path) => files.find(path, folder) !== null)) return true;
    if (!followsLinks) return false;
    const searched = places.flatMap((path) => files.expand(path, folder)).filter(isFolder);
    return searched.some((path) => files.isNamedIn(path, folder));
  });
}

/** Returns the words that may be folders to read. */
function placesOf(program: string, args: string[]): string[] {
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  if (COPIES.test(program)) {
    const hasTarget = args.filter((arg) => !arg.startsWith('-')).length > 1 && !has(/^-\w*t|^--target/);
    return hasTarget ? args.slice(0, -1) : args;
  }
  return program === 'tar' && /^-?[a-z]*x/.test(args[0] ?? '') ? [] : args;
}

/** Checks for a search like `find ~ -name '*.ts'`, which looks for names that no guarded file has. */
function looksForOthers(call: string[], files: GuardedFiles): boolean {
  const start = call.findIndex((word) => basename(word) === 'find');
  return start >= 0 && files.every(readsOf(call.slice(start), true).leavesOut);
}

/**
 * Checks for a text search that reports a matching binary file without showing its content. The stored credentials are
 * a binary file, so such a search cannot show them.
 */
function hidesBytes([program = '', ...args]: string[]): boolean {
  const searches = /^(?:[efz]?grep|rg|ag|ack)$/.test(basename(program)) || (program === 'git' && args[0] === 'grep');
  return searches && !args.some((arg) => /^-\w*a|^--(?:te|bin)/.test(arg));
}

/** Commands that treat their arguments as text, not as paths. */
const SHOWS_TEXT = /^(?:echo|printf|test|\[|basename|dirname)$/;
/** Matches an expansion that changes the value of a variable, such as `${X:2}` or `${X%.md}`. */
const CHANGED_VALUE = /\$\{\w+(?:\[|:\d|[%#/^,])/;
const READS_CONTENT = /^(?:cat|grep|head|tail)$/;

/** Checks whether a command reads files whose names are known only when the script runs, as in `cat ${X%.md}`. */
function computesNames(call: string[], calls: readonly string[][], hasInput: boolean, unknown: string[]): boolean {
  const [program = '', ...args] = call;
  if (!SHOWS_TEXT.test(program) && args.some((word) => unknown.includes(word))) return true;
  if (program === 'cd' && call[1] === '-') return true; // only the shell knows the previous folder
  if (program !== 'xargs' || !call.some((word) => READS_CONTENT.test(word))) return false;
  const isLater = (other: string[]) => other[0] === 'xargs' && calls.indexOf(other) >= calls.indexOf(call);
  return hasInput || !calls.every((other) => isLater(other) || printsPlainNames(other));
}

/** Checks whether the command only lists names of files, or selects some of the names in its input. */
function printsPlainNames([program = '', ...args]: string[]): boolean {
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  if (program === 'xargs') {
    const start = args.findIndex((arg) => READS_CONTENT.test(arg));
    return start < 0 || printsMatchingFiles(args.slice(start));
  }
  if (/^(?:cd|fd|find|ls)$/.test(program)) return !has(/^-(?:f?print[f0]|files0)|^--format/);
  if (program === 'git') return has(/^(?:ls-files|--name-only)$/) && !has(/^(?:-C|--format.*)$/);
  if (printsMatchingFiles([program, ...args])) return true;
  if (!/^(?:grep|head|sort|tail|uniq)$/.test(program) || has(/^-\w*[orR]|^--(?:only|rec|der|files0)/)) return false;
  return program === 'grep'
    ? searchedPlaces(readArguments(args, SEARCH_SWITCHES.grep)).length === 0
    : readArguments(args, ['-n', '-c']).operands.length === 0;
}

/** Checks for a search that prints the names of files instead of their lines, such as `grep -l`. */
function printsMatchingFiles([program, ...args]: string[]): boolean {
  if (program !== 'grep' && program !== 'rg') return false;
  return readArguments(args, SEARCH_SWITCHES[program]).switches.some(({ name }) => /^(?:-l|--files[\w-]*)$/.test(name));
}
