import { basename } from 'node:path';
import { isFolder } from '../../utils/index.ts';
import { readArguments } from './arguments.ts';
import { findExploreRead, type GuardedRead, type Step } from './explore-reads.ts';
import { nameUseIn, readsOf, SEARCH_SWITCHES, searchedPlaces, showsNames, type NameUse } from './file-reads.ts';
import type { GuardedFiles } from './guarded-files.ts';
import { hasMoreTexts, namesUnknownVariable } from './possible-texts.ts';
import type { Shell } from './syntax.ts';
import { MAX_FOLDERS, resolveScript } from './resolved-script.ts';
import type { ShellWord } from './script-words.ts';
import { findXargsCommand } from './xargs.ts';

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
  const steps = script.pipelines.flatMap(stepsOf);
  const named = namesOf([...words, ...steps.flatMap(({ call }) => call)]).find((name) =>
    folders.some((folder) => files.find(name, folder) === 'file'),
  );
  if (named !== undefined) return { kind: 'keys', words: named };
  const isCut = files.hasMore || folders.length > MAX_FOLDERS || patterns.some((word) => hasMoreTexts(word, variables));
  if (isExplore && isCut) return { kind: 'keys', words: command };
  // Outside Explore mode, a search is allowed if it cannot show the content of a guarded file. Explore mode refuses it,
  // because it could still report whether the content matches, or find a link that has another name.
  const search = steps.find(({ call: written, nameUse }) => {
    const call = expand(written);
    const cannotShow = looksForOthers(call, nameUse, files) || (!nameUse.readsFiles && hidesBytes(call));
    if (!isExplore && cannotShow) return false;
    // A variable can become no word or several words. So in a command with a variable, it is uncertain which words are
    // the folders to search.
    const isPlain = !written.some((word) => /\$[^\s)|/]|`/.test(word));
    return searchesAbove(call, folders, files, { nameUse, isPlain });
  });
  if (search) return { kind: 'keys', words: search.call.join(' ') };
  if (!isExplore) return null;

  const quoting = steps.find(({ call: [program = ''] }) => QUOTES_PROJECT.test(basename(program)));
  if (quoting && [...new Set([cwd, ...folders])].some((folder) => files.isNamedIn('.', folder))) {
    return { kind: 'keys', words: quoting.call.join(' ') };
  }
  const shown = findExploreRead(script, steps, { files, folders, variables, shell });
  if (shown) return shown;
  const unknown = patterns.filter((word) => CHANGED_VALUE.test(word) || namesUnknownVariable(word, variables));
  const isSwitch = (word: string, place = '.') =>
    folders.some((folder) => files.expand(place, folder).some((path) => files.standsForSwitch(word, path)));
  const computed = steps.find(
    (step) =>
      step.call.some((word) => patterns.includes(word) && isSwitch(word)) ||
      // `ls src` prints all names in `src`, so `xargs` can receive a switch as from the pattern `*`.
      (step.call[0] === 'xargs' && ['.', ...step.previous.flat()].some((place) => isSwitch('*', place))) ||
      computesNames(step, inputs.length > 0, unknown),
  );
  return computed ? { kind: 'keys', words: computed.call.join(' ') } : null;
}

interface ReadStep extends Step {
  /** The texts of `words`. */
  call: string[];
  /** The earlier commands of the pipeline. */
  previous: string[][];
}

function stepsOf(pipeline: readonly (readonly ShellWord[])[]): ReadStep[] {
  const calls = pipeline.map((words) => words.map(({ text }) => text));
  return pipeline.map((words, index) => ({
    words,
    call: calls[index] ?? [],
    previous: calls.slice(0, index),
    nameUse: nameUseIn(calls.slice(index + 1)),
  }));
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
const FOLLOWS_LINKS = /^(?:-\w*[LR]\w*|--(?:follow|dereference.*))$/;

/** Checks whether the command reads the files of a folder that contains a guarded file. */
function searchesAbove(
  call: string[],
  folders: readonly string[],
  files: GuardedFiles,
  { nameUse, isPlain }: { nameUse: NameUse; isPlain: boolean },
): boolean {
  const readsEach = nameUse.readsFiles && call[0] !== 'xargs';
  const reads = (word: string) => [SEARCHES_TEXT, READS_FOLDERS, COPIES].some((names) => names.test(basename(word)));
  const start = readsEach ? 0 : Math.max(0, call.findIndex(reads));
  const program = basename(call[start] ?? '');
  const args = call.slice(start + 1);
  // The reader for git knows the switches of `git grep`. Before other programs, words such as `sudo` are skipped.
  const search = readsOf(call[0] === 'git' ? call : call.slice(start), nameUse);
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
function looksForOthers(call: string[], nameUse: NameUse, files: GuardedFiles): boolean {
  const start = call.findIndex((word) => basename(word) === 'find');
  return start >= 0 && files.every(readsOf(call.slice(start), nameUse).leavesOut);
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

/** Checks whether a command reads files whose names are known only when the script runs, as in `cat ${X%.md}`. */
function computesNames({ call, previous }: ReadStep, hasInput: boolean, unknown: string[]): boolean {
  const [program = '', ...args] = call;
  if (!SHOWS_TEXT.test(program) && args.some((word) => unknown.includes(word))) return true;
  if (program === 'cd' && call[1] === '-') return true; // only the shell knows the previous folder
  if (program !== 'xargs' || showsNames(call.slice(findXargsCommand(call)))) return false;
  return hasInput || !previous.every(printsPlainNames);
}

/** Checks whether the command only lists names of files, or selects some of the names in its input. */
function printsPlainNames([program = '', ...args]: string[]): boolean {
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  if (program === 'xargs') {
    const command = args.slice(findXargsCommand([program, ...args]) - 1);
    return command[0] === 'ls' ? printsPlainNames(command) : printsMatchingFiles(command);
  }
  if (/^(?:cd|fd|find|ls)$/.test(program)) return !has(/^-(?:f?printf|files0)|^--(?:format|time)/);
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
