import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { isRegularFile } from '../../utils/index.ts';
import { hasSwitch, readArguments, type Arguments } from './arguments.ts';
import { toRegex } from './guarded-files.ts';
import { ANY_TEXT, possibleTexts } from './possible-texts.ts';
import { findXargsCommand } from './xargs.ts';

/** Says what a command reads: single files, and the files below some folders. */
interface FileReads {
  /** Words that may be the path of a file whose content is printed. */
  files: readonly string[];
  /** The folders whose files the command searches, compares or copies. */
  folders: readonly string[];
  /**
   * Patterns for the names that the command prints without their folder, as `ls src` does. A later command reads the
   * files that have these names in the current folder.
   */
  printed?: readonly string[];
  followsLinks?: boolean;
  /**
   * Returns whether the command prints a file below `folders`. Absent if it prints none of them that contain keys. For
   * example, `cp` prints nothing, and `git grep` searches only files that are meant to be shared.
   */
  shows?: ((file: string) => boolean) | undefined;
  /** Whether the command prints only what it finds in `folders`. Others can print any name, as `echo` does. */
  isSearch?: boolean;
  /** Whether a text search prints the names of files instead of their lines, as `grep -l` does. */
  printsNames?: boolean;
}

/** Says what later commands do with the names that a command prints. */
export interface NameUse {
  /** Whether they read the files with these names, as in `ls | xargs cat`. In `ls | xargs du`, they only show them. */
  readsFiles: boolean;
  /** Returns whether they read this file if they get the name of a folder above it, as in `ls | xargs grep -r x`. */
  readsBelow(file: string): boolean;
}

export const onlyShown: NameUse = { readsFiles: false, readsBelow: () => false };

/** Commands that can read the files which a previous command lists, as in `find . | xargs cat`. */
const TAKES_NAMES = /^(?:xargs|parallel|read|cpio|get-content|gc|select-string|sls)$/i;

/** Returns what these commands do with the names that a command before them prints. */
export function nameUseIn(calls: readonly string[][]): NameUse {
  const taking = calls.filter(([program = '']) => TAKES_NAMES.test(basename(program)));
  const commands = taking.map((call) => (call[0] === 'xargs' ? call.slice(findXargsCommand(call)) : call));
  if (commands.every(showsNames)) return onlyShown;
  const searches = commands.map((command) => readsOf(command, onlyShown));
  const patterns = commands.flat().filter((word) => word.includes(`${ANY_TEXT}/`));
  return {
    readsFiles: true,
    readsBelow: (file) =>
      searches.some(({ shows }) => shows?.(file)) || patterns.some((word) => mayLetIn(basename(word), file)),
  };
}

/**
 * Returns the files that a command reads, including those that later commands read because this command prints their
 * names.
 */
export function readsOf([program = '', ...args]: readonly string[], use: NameUse): FileReads {
  const read = readerOf(program);
  if (read) return read(args, use);
  if (use.readsFiles) return { files: args, folders: args };
  return { ...nothing, files: showsNames([program, ...args]) ? [] : args };
}

type Reader = (args: readonly string[], use: NameUse) => FileReads;

const nothing: FileReads = { files: [], folders: [] };

const SHOWS_NAMES =
  /^(?:\[|basename|cd|dirname|du|echo|ll|la|ls|printf|pwd|readlink|realpath|stat|test|test-path|tree|wc)$/;

/**
 * Checks for a command that prints only names, or information such as sizes. With a switch like `--fromfile`, some of
 * these programs print the content of a file. For example, `tree --fromfile .env` prints the lines of `.env`.
 */
export function showsNames([program = '', ...args]: readonly string[]): boolean {
  return (
    SHOWS_NAMES.test(basename(program).toLowerCase()) &&
    !args.some((arg) => /^--(?:f(?:i|=|$)|[\w-]*(?:file|from|tro))/.test(arg))
  );
}

const list = (text: string) => text.split(' ');
const SWITCHES_WITH_VALUE = {
  grep: list(
    '-e -f -m -A -B -C -d -D --regexp --file --max-count --after-context --before-context --context --label --directories ' +
      '--devices --binary-files --include --exclude --exclude-from --exclude-dir --group-separator',
  ),
  rg: list(
    '-A -B -C -E -M -T -d -e -f -g -j -m -r -t --after-context --before-context --context --encoding --max-columns ' +
      '--type-not --max-depth --maxdepth --regexp --file --glob --threads --max-count --replace --type --color --colors ' +
      '--context-separator --dfa-size-limit --engine --field-context-separator --field-match-separator --generate ' +
      '--hostname-bin --hyperlink-format --iglob --ignore-file --max-filesize --path-separator --pre --pre-glob ' +
      '--regex-size-limit --sort --sortr --type-add --type-clear',
  ),
  fd: list(
    '-d -t -e -E -c -j -S -o --max-depth --min-depth --exact-depth --type --extension --exclude --color --threads --size ' +
      '--owner --ignore-file --changed-within --changed-before --search-path --base-directory --path-separator --format ' +
      '--max-results --and --batch-size',
  ),
  git: list('-C -c --work-tree --git-dir --namespace --config-env --attr-source'),
};

const grep: Reader = (args, use) => {
  const search = readArguments(args, SWITCHES_WITH_VALUE.grep);
  const places = searchedPlaces(search);
  const isRecursive = hasSwitch(search, '-r -R -d --recursive --dereference-recursive --directories');
  return {
    files: [...places, ...patternFiles(search)],
    folders: isRecursive || use.readsFiles ? orHere(places) : places,
    followsLinks: hasSwitch(search, '-R --dereference-recursive'),
    shows: isRecursive ? (file) => !isExcluded(search, file) : undefined,
    isSearch: true,
    printsNames: printsNames(search),
  };
};

/** The types of `rg` for source code, which no file with keys has. */
const CODE = /^(?:c|cpp|css|go|html|java|js|kotlin|markdown|md|php|py|python|ruby|rust|swift|ts|typescript)$/;

const rg: Reader = (args, use) => {
  const settings = readLines(process.env.RIPGREP_CONFIG_PATH ?? '').filter((line) => line.startsWith('-'));
  const search = readArguments([...settings, ...args], SWITCHES_WITH_VALUE.rg);
  const places = hasSwitch(search, '--files') ? search.operands : searchedPlaces(search);
  const globs = search.switches.filter(({ name }) => /^(?:-g|--i?glob)$/.test(name)).map(({ value }) => value);
  const showsHidden = hasSwitch(search, '-. -u --hidden --unrestricted --type-add --ignore-file');
  const types = search.switches.filter(({ name }) => /^(?:-t|--type)$/.test(name));
  const isInCode = types.length > 0 && types.every(({ value }) => CODE.test(value)) && !hasSwitch(search, '--type-add');
  const onlyLists = hasSwitch(search, '--files') && !use.readsFiles;
  const leavesOut = (file: string) =>
    isOutsideGlobs(globs, file) ??
    ((isInCode && !file.includes('.env.')) || (isHidden(file) && !showsHidden && !isShownByProject(file)));
  return {
    files: [...places, ...patternFiles(search)],
    folders: onlyLists ? places : orHere(places),
    followsLinks: hasSwitch(search, '-L --follow'),
    shows: onlyLists ? undefined : (file) => !leavesOut(file),
    isSearch: true,
    printsNames: printsNames(search),
  };
};

const fd: Reader = (args, use) => {
  const search = readArguments(args, SWITCHES_WITH_VALUE.fd);
  const showsHidden = hasSwitch(search, '-H -u --hidden --unrestricted --ignore-file');
  const folders = use.readsFiles ? ['.', ...args] : [];
  const finds = (file: string) => !isHidden(file) || showsHidden || isShownByProject(file);
  return { ...nothing, folders, shows: (file) => finds(file) || use.readsBelow(file) };
};

/**
 * `find` only prints names. So its files count as read only if a later command reads them, as in `find . | xargs cat`.
 */
const find: Reader = (args, use) => {
  const end = args.findIndex((arg) => /^(?:-(?![HLPDO]).*|[(!])$/s.test(arg));
  const starts = readArguments(end < 0 ? args : args.slice(0, end), ['-D']).operands;
  const lists = args.filter((_, index) => args[index - 1] === '-files0-from');
  if (!use.readsFiles) return { ...nothing, files: lists };
  const followsLinks = args.some((arg) => /^-(?:L|follow)$/.test(arg));
  const finds = (path: string) => !findsOthers(args, path);
  const shows = (file: string) => finds(file) || (use.readsBelow(file) && foldersAbove(file).some(finds));
  return { files: [...starts, ...lists], folders: orHere(starts), followsLinks, shows, isSearch: true };
};

const ls: Reader = (args, use) => {
  if (!use.readsFiles) return nothing;
  const showsHidden = hasSwitch(readArguments(args), '-a -A -f --all --almost-all');
  const printed = [showsHidden ? ANY_TEXT : '*'];
  return { files: args, printed, folders: ['.', ...args], shows: use.readsBelow };
};

/**
 * In a folder, git usually reads only committed or added files. These are meant to be shared, so the folder is not
 * searched for keys. Switches like `--untracked` make git read other files too.
 */
const git: Reader = (words, use) => {
  const { switches, operands } = readArguments(words, SWITCHES_WITH_VALUE.git);
  const [subcommand = ''] = operands;
  const valuesOf = (name: string) => switches.filter((each) => each.name === name).map(({ value }) => value);
  const rest = words.slice(words.indexOf(subcommand) + 1);
  if (subcommand === 'mv') return copying(rest, use);
  const options = readArguments(rest);
  const isSearch = subcommand === 'grep';
  const files = isSearch ? grep(rest, use).files : words;
  const listsCommits = subcommand === 'log' && rest.every((word) => !word.startsWith('-') || LISTS_COMMITS.test(word));
  const listsFiles = listsCommits || /^(?:check-ignore|ls-files|status)$/.test(subcommand);
  const showsAll =
    hasSwitch(options, '--no-index --no-exclude-standard --untracked --untracked-files --others --ignored') ||
    (subcommand === 'ls-files' && hasSwitch(options, '-o'));
  if (listsFiles && !use.readsFiles) return nothing;
  const showsSecrets =
    subcommand === 'ls-remote' ||
    (/^(?:config|remote)$/.test(subcommand) && rest.some((word) => SHOWS_SECRETS.test(word)));
  if (showsSecrets) {
    const folders = ['.', ...valuesOf('-C')];
    return { ...nothing, files: [...words, '~/.gitconfig', ...folders.flatMap(gitConfigsAbove)] };
  }
  if (subcommand === 'diff') {
    // If a path is outside the repository, `git diff a b` compares any two files or folders, as `diff` does.
    const comparesAny = showsAll || rest.some((word) => /^[/~]|(?:^|\/)\.\.(?:\/|$)/.test(word));
    const shows = (file: string) => comparesAny || !gitConfigsAbove(dirname(file)).some((config) => existsSync(config));
    if (showsAll || operands.length > 2) return { files, folders: [...valuesOf('-C'), ...rest], shows };
    return { files, folders: rest };
  }
  if (showsAll) return { files, folders: ['.', ...words], shows: () => true, isSearch };
  if (!isSearch) return { files, folders: use.readsFiles ? words : [] };
  // With `--work-tree`, git looks for the committed names in another folder. There, a stranger's repository can name any
  // file of the user.
  const folders = [...(use.readsFiles ? orHere(files) : files), ...valuesOf('--work-tree')];
  return { files, folders, isSearch };
};

/** Matches the switches of `git log` that do not show the content of files. So `git log --all -- .env` can be allowed. */
const LISTS_COMMITS = new RegExp(
  '^(?:-n?\\d*|--(?:|all|decorate|follow|full-history|graph|name-only|name-status|oneline|reverse|stat|' +
    '(?:author|date|diff-filter|format|pretty|since)=.*))$',
  's',
);

/** Matches an argument with which `git config` or `git remote` prints the addresses of remotes or a password. */
const SHOWS_SECRETS = /^(?:-\w*[lv]|--(?:verbose|list|get-.*)|get-url|show)$|url|header|pass|secret|token/i;

/** Returns where the configuration of the repository can be, in the folder or in one above it. */
function gitConfigsAbove(folder: string): string[] {
  return Array.from({ length: 12 }, (_, level) => `${folder}/${'../'.repeat(level)}.git/config`);
}

const diff: Reader = (args) => {
  const compared = readArguments(args, ['-x', '--exclude', '-X', '--exclude-from']);
  const shows = (file: string) =>
    !compared.switches.some(({ name, value }) => /^(?:-x|--exclude)$/.test(name) && keepsOut(value, file));
  const files = args.filter((arg) => !arg.startsWith('--exclude='));
  return { files, folders: compared.operands, followsLinks: true, shows };
};

const anySearch: Reader = (args) => ({ files: args, folders: ['.', ...args], shows: () => true, isSearch: true });

const anyFolder: Reader = (args) => ({ files: args, folders: args });

/**
 * `ln` and `mv` count as copying too, because a later command can read the files under their new names. The last word
 * is the target and is not read, unless a switch names the target.
 */
const copying: Reader = (args) => {
  const has = (pattern: RegExp) => args.some((arg) => pattern.test(arg));
  const endsWithTarget = args.filter((arg) => !arg.startsWith('-')).length > 1 && !has(/^-\w*t|^--target/);
  return { files: args, folders: endsWithTarget ? args.slice(0, -1) : args };
};

/** With `x`, `tar` only writes to the folders in its arguments. */
const tar: Reader = (args) => ({ files: args, folders: /^-?[a-z]*x/.test(args[0] ?? '') ? [] : args });

const cmdlet: Reader = (args, use) => {
  if (!use.readsFiles) return nothing;
  const valueOf = (parameter: RegExp) => args.filter((_, index) => parameter.test(args[index - 1] ?? ''));
  const excluded = valueOf(/^-exc/i);
  const globs = [...valueOf(/^-(?:fi|i)/i), ...excluded.map((glob) => `!${glob}`)];
  const files = args.filter((arg) => !excluded.includes(arg));
  return { files, folders: ['.', ...args], shows: (file) => isOutsideGlobs(globs, file) !== true };
};

/** `xargs` runs its command even if it receives no names. So `xargs cat .env` always prints `.env`. */
const xargs: Reader = (args, use) => {
  const reads = readsOf(args.slice(findXargsCommand(['xargs', ...args]) - 1), use);
  // In `xargs -I% cat src/%`, the last word can become any file below `src`.
  const patterns = reads.files.filter((word) => word.includes(ANY_TEXT));
  const above = patterns.map((word) => word.slice(0, word.indexOf(ANY_TEXT)).replace(/[^/]*$/, '') || '.');
  return {
    ...reads,
    folders: [...reads.folders, ...above],
    followsLinks: true, // also `grep -r` follows a link that it receives as an argument
    shows: (file) => reads.shows?.(file) === true || patterns.some((word) => mayLetIn(basename(word), file)),
  };
};

/** With the switch `-m`, the program `file` reads all files in a folder, and its error messages quote them. */
const fileFormat: Reader = (args) =>
  hasSwitch(readArguments(args, ['-F', '-P', '-e', '-f']), '-m --magic-file')
    ? { files: args, folders: ['.', ...args], shows: () => true }
    : { ...nothing, files: args };

const readers = new Map(
  Object.entries<Reader>({
    'grep egrep fgrep zgrep': grep,
    rgrep: (args, use) => grep(['-r', ...args], use),
    rg,
    'ag ack': anySearch,
    'fd fdfind': fd,
    find,
    file: fileFormat,
    ls,
    git,
    diff,
    'cp ln mv rsync scp copy-item move-item': copying,
    tar,
    'zip 7z compress-archive select-string sls': anyFolder,
    xargs,
    'dir gci get-childitem': cmdlet,
  }).flatMap(([names, read]) => list(names).map((name) => [name, read])),
);

const readerOf = (program: string) => readers.get(basename(program).toLowerCase());

/** Checks whether this file knows what the program reads. */
export const isKnownReader = (program: string) => readerOf(program) !== undefined;

const orHere = (places: readonly string[]) => (places.length > 0 ? places : ['.']);

/**
 * Returns the places in which a search looks. The first word is the searched text, unless a switch such as `-e`
 * contains the text.
 */
function searchedPlaces({ switches, operands }: Arguments): string[] {
  return operands.slice(switches.some(({ name }) => /^(?:-[ef]|--(?:regexp|file))$/.test(name)) ? 0 : 1);
}

const printsNames = ({ switches }: Arguments) => switches.some(({ name }) => /^(?:-l|--files[\w-]*)$/.test(name));

/**
 * Returns the files from which a search reads its patterns, as in `grep -f .env`. They count as read, because the error
 * messages of the search can quote their lines.
 */
function patternFiles({ switches }: Arguments): string[] {
  return switches.filter(({ name }) => /^(?:-f|--file|--[\w-]+-(?:from|file))$/.test(name)).map(({ value }) => value);
}

/**
 * Checks whether the globs of a search exclude the file. The last glob that matches decides, as in `rg`. Returns
 * undefined if the globs neither include nor exclude the file.
 */
export function isOutsideGlobs(globs: readonly string[], file: string): boolean | undefined {
  const isExclusion = (glob: string) => glob.startsWith('!');
  const keepsAnyOut = (glob: string) =>
    (/^\{[^{}]*\}$/.test(glob) ? glob.slice(1, -1).split(',') : [glob]).some((name) => keepsOut(name, file));
  const fitting = globs.findLast((glob) =>
    isExclusion(glob) ? keepsAnyOut(glob.slice(1).replace(/^\*\*\//, '')) : mayLetIn(glob, file),
  );
  if (fitting !== undefined) return isExclusion(fitting);
  return globs.some((glob) => !isExclusion(glob)) || undefined;
}

/**
 * Checks whether `--include` and `--exclude` make `grep` skip the file. The last switch that matches decides. If none
 * matches, `grep` skips the file only if the first of these switches is an `--include`.
 */
function isExcluded({ switches }: Arguments, file: string): boolean {
  const choices = switches.filter(({ name }) => /^--(?:include|exclude)$/.test(name));
  const includes = ({ name }: { name: string }) => name === '--include';
  const fitting = choices.findLast((choice) => (includes(choice) ? mayLetIn : keepsOut)(choice.value, file));
  if (fitting) return !includes(fitting);
  return choices[0] !== undefined && includes(choices[0]);
}

/**
 * Checks whether a `find` command cannot find the file. This is so if every alternative, as in `-name a -o -name b`,
 * requires a name that the file does not have.
 */
function findsOthers(args: readonly string[], file: string): boolean {
  const text = `\0${args.join('\0')}\0`;
  if (/\0(?:!|-not)\0(?:\(|!|-not)\0/.test(text)) return false;
  const printsLater = /\0-(?:print0?|exec(?:dir)?)\0/;
  return text.split(/\0(?:-or?|,)\0/).every((alternative, _, { length }) => {
    const words = alternative.split('\0').filter((word) => !/^[()]?$/.test(word));
    const printed = words.findIndex((word) => /^-(?:print|exec|ok)/.test(word));
    const tests = printed < 0 ? words : words.slice(0, printed);
    // In `find . -name a -prune -o -print`, only the part after `-o` prints names. So the part before it cannot show
    // the file.
    if (length > 1 && printed < 0 && words.includes('-prune') && printsLater.test(text)) return true;
    return tests.some((test, index) => {
      const glob = tests[index + 1] ?? '';
      if (/^(?:-|[!,]$)/.test(glob)) return false; // in `-path -name -type`, `-name` is a value and no test
      const isNegated = /^(?:!|-not)$/.test(tests[index - 1] ?? '');
      if (/^-i?name$/.test(test)) return isNegated ? keepsOut(glob, file) : !mayLetIn(glob, file);
      return test === '-path' && isNegated && glob.startsWith('*/') && keepsOut(glob.slice(2), file);
    });
  });
}

/** Checks whether a glob can match the file. Returns true for a glob that this function does not understand. */
function mayLetIn(glob: string, file: string): boolean {
  if (/\\|\[(?![\w!^-]+\])/.test(glob)) return true;
  const folders = glob.toLowerCase().split('/').slice(0, -1);
  const above = file.toLowerCase().split('/');
  const isElsewhere = folders.some((folder) => /^\w[\w.-]*$/.test(folder) && !above.includes(folder));
  if (isElsewhere) return false;
  return possibleTexts(glob, new Map()).some((text) => toRegex(basename(text)).test(basename(file)));
}

/** Checks whether a glob certainly matches the name of the file. */
function keepsOut(glob: string, file: string): boolean {
  return /^[\w.*?-]+$/.test(glob) && new RegExp(toRegex(glob).source, 's').test(basename(file));
}

const isHidden = (file: string) => basename(file).startsWith('.');

const IGNORE_FILES = ['.gitignore', '.ignore', '.rgignore', '.fdignore'];

/**
 * Checks whether an ignore file of the project contains a line such as `!.env`. With this line, `rg` searches the file
 * although it is hidden.
 */
function isShownByProject(file: string): boolean {
  return foldersAbove(file)
    .flatMap((folder) => IGNORE_FILES.flatMap((name) => readLines(`${folder}/${name}`)))
    .some((line) => /^!.*[^/\s]\s*$/.test(line) && mayLetIn(line.slice(1).trim(), file));
}

function foldersAbove(file: string): string[] {
  const folder = dirname(file);
  return folder === dirname(folder) ? [] : [folder, ...foldersAbove(folder)];
}

function readLines(file: string): string[] {
  try {
    return isRegularFile(file) ? readFileSync(file, 'utf8').split('\n') : [];
  } catch {
    return []; // missing or unreadable, so the command cannot read it either
  }
}
