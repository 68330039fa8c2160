import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { isFolder } from '../../utils/index.ts';
import { findExploreRead, type GuardedRead } from './explore-reads.ts';
import { GuardedFiles } from './guarded-files.ts';
import { ANY_TEXT, assignedTexts, hasMoreTexts, namesUnknownVariable, possibleTexts } from './possible-texts.ts';
import type { Shell } from './redirections.ts';
import { namesIn, readScript } from './script-words.ts';

// Whether a command would read a guarded file, as far as its words say: it names the file, or searches in a folder above
// it. A program that runs any code can compute a name, but Explore mode lets no such program run.

/** The parser takes seconds for longer ones. Explore mode needs it for all. */
const MAX_PARSED = 20_000;

/** Returns what guarded thing a command would read, or null. `isExplore` also finds computed names. */
export function findGuardedRead(command: string, shell: Shell, cwd: string, isExplore: boolean): GuardedRead | null {
  const files = new GuardedFiles(isExplore);
  const variables = assignedTexts(command);
  const expand = (texts: readonly string[]) => texts.flatMap((text) => possibleTexts(text, variables));
  const script = readScript(command, shell, isExplore ? Infinity : MAX_PARSED);
  const { words, patterns, calls, inputs } = script;
  // `xargs -I% cat a/%` puts any name there.
  const marker = calls.flatMap((call) =>
    call[0] === 'xargs' ? (/ -I ?(\S+)/.exec(call.join(' '))?.[1] ?? []) : [],
  )[0];
  const folders = findFolders(command, calls.map(expand), cwd, files);

  const texts = marker ? words.map((word) => word.replaceAll(marker, ANY_TEXT)) : words;
  // The shell takes a variable's value apart at its blanks.
  const names = [...new Set(expand(texts.flatMap(namesIn)).flatMap(namesIn))];
  const named = names.find((name) => folders.some((folder) => files.find(name, folder) === 'file'));
  if (named !== undefined) return { kind: 'keys', words: named };
  const isCut = files.hasMore || folders.length > MAX_FOLDERS || patterns.some((word) => hasMoreTexts(word, variables));
  if (isExplore && isCut) return { kind: 'keys', words: command };
  const listsFiles = calls.slice(1).some(([program = '']) => TAKES_NAMES.test(basename(program)));
  // Only Explore minds a link with another name, and what a search tells of a file that it does not show.
  const cannotShow = (call: string[]) => looksForOthers(call, files) || (!listsFiles && hidesBytes(call));
  const search = calls.find((written) => {
    const call = expand(written);
    if (!isExplore && cannotShow(call)) return false;
    // A variable may stand for no word at all, or for several.
    const isPlain = !written.some((word) => /\$[^\s)|/]|`/.test(word));
    return searchesAbove(call, folders, files, { listsFiles, isPlain });
  });
  if (search) return { kind: 'keys', words: search.join(' ') };
  if (!isExplore) return null;

  const shown = findExploreRead(script, { files, folders, variables, shell, marker, listsFiles });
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

const CHANGES_FOLDER = /^(?:cd|chdir|pushd|sl|set-location)$/i;
const MAX_FOLDERS = 30;

/** The folders in which the commands may run. */
function findFolders(command: string, calls: readonly string[][], cwd: string, files: GuardedFiles): string[] {
  let folders = [cwd];
  for (const [index, [program = '', ...targets]] of calls.entries()) {
    if (!CHANGES_FOLDER.test(program)) continue;
    const paths = targets.length > 0 ? targets : ['~'];
    const entered = folders
      .flatMap((folder) => paths.flatMap((path) => files.expand(path, folder)))
      .filter((path) => existsSync(`${path}/.`)); // false for a folder that is closed to the user
    // Any later one may stand in a subshell, or behind a condition.
    const isCertain = index === 0 && entered.length > 0 && /^\s*\w+\s[^;&|()<>\n]+(?:&&|[;\n])/.test(command);
    folders = [...new Set([...(isCertain ? [] : folders), ...entered])].slice(0, MAX_FOLDERS + 1);
  }
  return folders;
}

const SEARCHES_TEXT = /^(?:[efz]?grep|rgrep|rg|ag|ack|select-string|sls)$/i;
const READS_FOLDERS = /^(?:diff|tar|zip|7z|compress-archive)$/i;
/** Their last word says where to. */
const COPIES = /^(?:cp|rsync|scp|copy-item)$/i;
const READS_EACH = /^(?:-exec(?:dir)?|-ok(?:dir)?|--exec(?:-batch)?|--no-index)$/;
/** They read the files that a command before them lists. */
const TAKES_NAMES = /^(?:xargs|parallel|read|cpio|get-content|gc|select-string|sls)$/i;
const FOLLOWS_LINKS = /^(?:-\w*[LR]\w*|--(?:follow|dereference.*))$/;

/** Whether the command reads what lies in a folder, and a guarded file is among that. */
function searchesAbove(
  call: string[],
  folders: readonly string[],
  files: GuardedFiles,
  { listsFiles, isPlain }: { listsFiles: boolean; isPlain: boolean },
): boolean {
  const runsEach = /^fd(?:find)?$/.test(call[0] ?? '') ? /^-\w*[xX]$|^--exec/ : READS_EACH;
  const readsEach = (listsFiles && call[0] !== 'xargs') || call.some((word) => runsEach.test(word));
  const reads = (word: string) => [SEARCHES_TEXT, READS_FOLDERS, COPIES].some((names) => names.test(basename(word)));
  const start = readsEach ? 0 : call.findIndex(reads);
  if (start < 0) return false;
  const program = basename(call[start] ?? '');
  const args = call.slice(start + 1);
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  const places = placesOf(program, args);
  const isHere =
    !(isPlain && namesPlaces(program, args)) &&
    (readsEach || /^(?:rg|ag|ack)$/.test(program) || (SEARCHES_TEXT.test(program) && has(/^-\w*[rR]|^--\w*recursive/)));
  const comparesFolders = program === 'diff' && call[0] !== 'git'; // Git shows where a link leads, not what lies there.
  const followsLinks = readsEach || comparesFolders || has(FOLLOWS_LINKS);
  return folders.some((folder) => {
    if ([...(isHere ? ['.'] : []), ...places].some((path) => files.find(path, folder) !== null)) return true;
    if (!followsLinks) return false;
    const searched = places.flatMap((path) => files.expand(path, folder)).filter(isFolder);
    return (searched.length > 0 || comparesFolders ? searched : [folder]).some((path) => files.isNamedIn(path, folder));
  });
}

/** The words that may be folders to read. */
function placesOf(program: string, args: string[]): string[] {
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  if (COPIES.test(program)) return has(/^-\w*t|^--target/) ? args : args.slice(0, -1);
  if (program === 'tar' && /^-?[a-z]*x/.test(args[0] ?? '')) return [];
  if (!SEARCHES_TEXT.test(program) || has(/^-\w*[ef]|^--(?:reg|file)/)) return args;
  const pattern = args.findIndex((arg) => !arg.startsWith('-'));
  return args.filter((_, index) => index !== pattern);
}

/** Whether the command says where to search, and so leaves the current folder alone. */
function namesPlaces(program: string, args: string[]): boolean {
  if (program === 'find') return /^[^-(!]/.test(args[0] ?? '');
  // The value of any other switch could be taken for a folder.
  const plainSwitch = program.endsWith('grep')
    ? /^(?:-[EFHIPRachilnoqrsvwx]+$|--[\w-]+=)/
    : /^(?:-[FHacilnoqsvwx]+$|--[\w-]+=)/;
  const words = args.filter((arg) => !plainSwitch.test(arg));
  return SEARCHES_TEXT.test(program) && words.length > 1 && !words.some((word) => word.startsWith('-'));
}

/** Whether the command finds only files with names that no guarded one has. */
function looksForOthers(call: string[], files: GuardedFiles): boolean {
  const isName = (index: number) =>
    /^-i?name$/.test(call[index - 1] ?? '') && !/^(?:!|-not)$/.test(call[index - 2] ?? '');
  const names = call.filter((_, index) => isName(index));
  return names.length > 0 && !names.some((name) => files.hasName(name));
}

/** Whether the command says no more of a binary file, as the stored credentials are, than that it matches. */
function hidesBytes([program = '', ...args]: string[]): boolean {
  const searches = /^(?:[efz]?grep|rg|ag|ack)$/.test(basename(program)) || (program === 'git' && args[0] === 'grep');
  return searches && !args.some((arg) => /^-\w*a|^--(?:te|bin)/.test(arg));
}

/** They take their words for texts. */
const SHOWS_TEXT = /^(?:echo|printf|test|\[|basename|dirname)$/;
/** Parts of a variable's value, or the value changed. */
const CHANGED_VALUE = /\$\{\w+(?:\[|:\d|[%#/^,])/;
const READS_CONTENT = /^(?:cat|grep|head|tail)$/;

/** Whether a command reads files whose names are put together while the script runs. */
function computesNames(call: string[], calls: readonly string[][], hasInput: boolean, unknown: string[]): boolean {
  const [program = '', ...args] = call;
  if (!SHOWS_TEXT.test(program) && args.some((word) => unknown.includes(word))) return true;
  if (program === 'cd' && call[1] === '-') return true; // Only the shell knows where it was before.
  if (program !== 'xargs' || !call.some((word) => READS_CONTENT.test(word))) return false;
  return hasInput || !calls.every(printsPlainNames);
}

/** Whether the command lists files by their names, or chooses among the names that it gets. */
function printsPlainNames([program = '', ...args]: string[]): boolean {
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  if (/^(?:cd|fd|find|ls|xargs)$/.test(program)) return !has(/^-(?:f?print[f0]|files0)|^--format/);
  if (program === 'git') return has(/^(?:ls-files|--name-only)$/) && !has(/^(?:-C|--format.*)$/);
  if (/^(?:grep|rg)$/.test(program) && has(/^-\w*l|^--files/)) return true;
  if (!/^(?:grep|head|sort|tail|uniq)$/.test(program) || has(/^-\w*[orR]|^--(?:only|rec|der|files0)/)) return false;
  const operands = args.filter((arg, index) => !arg.startsWith('-') && !/^-[nc]$/.test(args[index - 1] ?? ''));
  return operands.length <= (program === 'grep' ? 1 : 0);
}
