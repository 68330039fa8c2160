import { basename } from 'node:path';
import { isFolder } from '../../utils/index.ts';
import { readArguments } from './arguments.ts';
import { isSecretExpansion, showsSecretVariables } from './environment-reads.ts';
import { nameUseIn, isKnownReader, onlyShown, readsOf, showsNames, type NameUse } from './file-reads.ts';
import { hasMoreTexts, namesUnknownVariable, possibleTexts, withHiddenNames } from './possible-texts.ts';
import { MAX_FOLDERS, resolveScript, type ResolvedScript } from './resolved-script.ts';
import { namesIn, type ShellWord } from './script-words.ts';
import type { Shell } from './syntax.ts';
import { findXargsCommand } from './xargs.ts';

// Checks whether a command reads a guarded file. The command may name the file, as in `cat ~/.netrc`, or search a
// folder above it, as in `grep -r x ~`. A script in Python, for example, could also compute the name, but Explore mode
// allows no such script.

/**
 * Secrets that a command would read. `words` is the part of the command that reads them, such as `cat .env`. A
 * project's keys and the environment are reported only in Explore mode.
 */
export type GuardedRead =
  | { kind: 'keys' | 'environment'; words: string }
  | { kind: 'project keys'; words: string; file: string };

/**
 * Returns the secrets that a command would read, or null. In Explore mode, this includes every file whose name is
 * unknown before the command runs, as in `cat ${X%.md}`.
 */
export function findGuardedRead(command: string, shell: Shell, cwd: string, isExplore: boolean): GuardedRead | null {
  const resolved = resolveScript(command, shell, cwd, isExplore);
  const { script, variables, files, folders, namesOf } = resolved;
  const { words, patterns, inputs } = script;
  const steps = script.pipelines.flatMap((pipeline) => stepsOf(pipeline, resolved));
  const named = namesOf([...words, ...steps.flatMap(({ written }) => written)]).find((name) =>
    folders.some((folder) => files.find(name, folder) === 'file'),
  );
  if (named !== undefined) return { kind: 'keys', words: named };
  const isCut = files.hasMore || folders.length > MAX_FOLDERS || patterns.some((word) => hasMoreTexts(word, variables));
  if (isExplore && isCut) return { kind: 'keys', words: command };
  const search = steps.find((step) => readsAbove(step, resolved, isExplore));
  if (search) return keysIn(search);
  if (!isExplore) return null;

  const quoting = steps.find(({ written: [program = ''] }) => QUOTES_PROJECT.test(basename(program)));
  if (quoting && [...new Set([cwd, ...folders])].some((folder) => files.isNamedIn('.', folder))) return keysIn(quoting);
  const expansion = script.expansions.find(isSecretExpansion);
  if (expansion) return { kind: 'environment', words: expansion };
  // A program can print a file that a variable names, as in `XML_CATALOG_FILES=.env xmllint a.xml`.
  const settings = script.settings.map((text) => ({ text, isExact: false }));
  const input = stepsOf([[{ text: '<', isExact: true }, ...inputs, ...settings]], resolved);
  for (const step of [...steps, ...input]) {
    const words = step.written.join(' ');
    if (showsSecretVariables(step.call, shell)) return { kind: 'environment', words };
    const file = findProjectKeys(step, resolved, shell);
    if (file) return { kind: 'project keys', words, file };
  }
  const unknown = patterns.filter((word) => CHANGED_VALUE.test(word) || namesUnknownVariable(word, variables));
  const isSwitch = (word: string, place = '.') =>
    folders.some((folder) => files.expand(place, folder).some((path) => files.standsForSwitch(word, path)));
  const computed = steps.find(
    (step) =>
      step.written.some((word) => patterns.includes(word) && isSwitch(word)) ||
      // `ls src` prints all names in `src`, so `xargs` can receive a switch as from the pattern `*`.
      (step.written[0] === 'xargs' && ['.', ...step.previous.flat()].some((place) => isSwitch('*', place))) ||
      computesNames(step, inputs.length > 0, unknown),
  );
  return computed ? keysIn(computed) : null;
}

/** A command of a pipeline. */
interface Step {
  /** The words as the script contains them. */
  written: string[];
  /** The words after the shell has replaced variables and choices. */
  call: string[];
  /** The words of `call` that the shell expands further, such as `*.ts`. */
  patterns: ReadonlySet<string>;
  /** The earlier commands of the pipeline. */
  previous: string[][];
  /** What the later commands of the pipeline do with the names that this one prints. */
  nameUse: NameUse;
}

function stepsOf(pipeline: readonly (readonly ShellWord[])[], { variables }: ResolvedScript): Step[] {
  const textsOf = (words: readonly ShellWord[]) =>
    words.flatMap(({ text, isExact }) => (isExact ? [text] : possibleTexts(text, variables)));
  const commands = pipeline.map((words) => words.map(({ text }) => text));
  return pipeline.map((words, index) => ({
    written: commands[index] ?? [],
    call: textsOf(words),
    patterns: new Set(textsOf(words.filter(({ isExact }) => !isExact))),
    previous: commands.slice(0, index),
    nameUse: nameUseIn(commands.slice(index + 1)),
  }));
}

function keysIn({ written }: Step): GuardedRead {
  return { kind: 'keys', words: written.join(' ') };
}

/**
 * Programs that read files of the project which the command does not name, and quote them in error messages. For
 * example, `cargo` reads `Cargo.toml`, which a stranger's project can make a link to the user's `.env`.
 */
const QUOTES_PROJECT = /^(?:bun|bundle|cargo|composer|docker(?:-compose)?|go)$/;

/** Checks whether the command reads the files of a folder that contains a guarded file. */
function readsAbove(
  { written, nameUse }: Step,
  { files, folders, expand }: ResolvedScript,
  isExplore: boolean,
): boolean {
  // Words in quotes are expanded too, because `eval` and `watch` give them to a shell.
  const call = expand(written);
  const [program = '', ...args] = call.slice(findReader(call, written));
  const { shows, isSearch, ...reads } = readsOf([program, ...args], nameUse);
  // Outside Explore mode, a search is allowed if it cannot show the content of a guarded file. Without `-a`, it only
  // reports that a binary file matches, such as the stored credentials. Explore mode refuses the search, because it
  // could still report whether the content matches, or find a link that has another name.
  const cannotShow = nameUse.readsFiles
    ? basename(program) === 'find' && files.every((file) => !shows?.(file))
    : isSearch && !args.some((arg) => /^-\w*a|^--(?:te|bin)/.test(arg));
  if (!isExplore && cannotShow) return false;
  const listsFiles = nameUse.readsFiles && call[0] !== 'xargs';
  // A variable can become no word or several words. So in a search with a variable, it is uncertain which words are the
  // folders.
  const isCertain = isSearch && !written.some((word) => /\$[^\s)|/]|`/.test(word));
  const isHere = !isCertain && (listsFiles || (isSearch && shows));
  const places = [...reads.folders, ...(isHere ? ['.'] : [])];
  return folders.some((folder) => {
    if (places.some((path) => files.find(path, folder) !== null)) return true;
    if (!listsFiles && !reads.followsLinks && !args.some((arg) => FOLLOWS_LINKS.test(arg))) return false;
    const searched = places.flatMap((path) => files.expand(path, folder)).filter(isFolder);
    return searched.some((path) => files.isNamedIn(path, folder));
  });
}

/** With these switches, most programs read the files to which links lead. */
const FOLLOWS_LINKS = /^(?:-\w*[LR]\w*|--(?:follow|dereference.*))$/;

/**
 * Returns the position of the program that reads files, because there can be others before it, as in
 * `sudo grep -r x ~`.
 */
function findReader(call: readonly string[], written: readonly string[]): number {
  const [first = ''] = written;
  const isFirst = (first !== 'xargs' && isKnownReader(first)) || ASKS_ABOUT_PROGRAM.test(written.join(' '));
  const later = call.findIndex((word) => isKnownReader(word) && !OFTEN_A_NAME.test(word));
  return isFirst || later < 0 ? 0 : later;
}

const ASKS_ABOUT_PROGRAM = /^(?:command -v|man|type|which) /;
/** After another program, these words often name no program, as in `xargs -I file cp file a` or `sudo -u git cp a b`. */
const OFTEN_A_NAME = /^(?:dir|file|git|ls|xargs)$/;

const WILDCARD = /[*?[]/;

/** Returns a file with a project's keys that the command would print. */
function findProjectKeys(
  { call, patterns, nameUse }: Step,
  { files, folders }: ResolvedScript,
  shell: Shell,
): string | undefined {
  const isPowerShell = shell === 'powershell';
  // `(cd lib; git ls-files) | xargs cat` lists the committed files of `lib`, but reads the files that have these names
  // in the current folder. So the current folder is searched for keys.
  const isElsewhere = nameUse.readsFiles && folders.length > 1 && call[0] === 'git';
  // `grep *` can become `grep a b`, which searches for `a` in the file `b`. So a command is also checked with two words
  // in place of each pattern.
  const longer = call.flatMap((word) => (patterns.has(word) && WILDCARD.test(word) ? [word, word] : [word]));
  for (const words of longer.length > call.length ? [call, longer] : [call]) {
    const reads = readsOf(isPowerShell && words[0] === 'ls' ? ['dir', ...words.slice(1)] : words, nameUse);
    const names = reads.files
      .flatMap((text) => namesIn(text).filter((name) => isPowerShell || patterns.has(text) || !WILDCARD.test(name)))
      .map((name) => (isPowerShell ? withHiddenNames(name) : name));
    const shows = isElsewhere ? () => true : reads.shows;
    for (const folder of folders) {
      const named = [...names, ...(reads.printed ?? [])].flatMap(
        (name) => files.findProjectKeys(name, folder) ?? [],
      )[0];
      if (named) return named;
      const places = isElsewhere ? ['.'] : shows ? reads.folders : [];
      const found = places.flatMap((place) => files.listProjectKeys(place, folder, reads.followsLinks));
      const shown = found.find((file) => shows?.(file));
      if (shown) return shown;
    }
  }
  return undefined;
}

/** Commands that treat their arguments as text, not as paths. */
const SHOWS_TEXT = /^(?:echo|printf|test|\[|basename|dirname)$/;
/** Matches an expansion that changes the value of a variable, such as `${X:2}` or `${X%.md}`. */
const CHANGED_VALUE = /\$\{\w+(?:\[|:\d|[%#/^,])/;

/** Checks whether a command reads files whose names are known only when the script runs, as in `cat ${X%.md}`. */
function computesNames({ written: call, previous }: Step, hasInput: boolean, unknown: string[]): boolean {
  const [program = '', ...args] = call;
  if (!SHOWS_TEXT.test(program) && args.some((word) => unknown.includes(word))) return true;
  if (program === 'cd' && call[1] === '-') return true; // only the shell knows the previous folder
  if (program !== 'xargs' || showsNames(call.slice(findXargsCommand(call)))) return false;
  return hasInput || !previous.every(printsPlainNames);
}

/** Checks whether the command only lists names of files, or selects some of the names in its input. */
function printsPlainNames(call: string[]): boolean {
  const [program = '', ...args] = call;
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  if (/^(?:cd|fd|find|ls)$/.test(program)) return !has(/^-(?:f?printf|files0)|^--(?:format|time)/);
  if (program === 'git') return has(/^(?:ls-files|--name-only)$/) && !has(/^(?:-C|--format.*)$/);
  if (program === 'xargs') {
    const command = call.slice(findXargsCommand(call));
    return command[0] === 'ls' ? printsPlainNames(command) : readsOf(command, onlyShown).printsNames === true;
  }
  const { printsNames, folders } = readsOf(call, onlyShown);
  if (printsNames) return true;
  if (!/^(?:grep|head|sort|tail|uniq)$/.test(program) || has(/^-\w*[orR]|^--(?:only|rec|der|files0)/)) return false;
  return program === 'grep' ? folders.length === 0 : readArguments(args, ['-n', '-c']).operands.length === 0;
}
