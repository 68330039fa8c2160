import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { hasSwitch, readArguments, type Arguments } from './arguments.ts';
import { toRegex } from './guarded-files.ts';
import { possibleTexts } from './possible-texts.ts';

/** Says which files of a project a command can print: single files, and all files below some folders. */
export interface FileReads {
  /** Words that may be the path of a file whose content is printed. */
  files: readonly string[];
  /** The folders that the command searches. */
  folders: readonly string[];
  followsLinks?: boolean;
  /** Returns whether the command skips a file when it searches `folders`. */
  leavesOut(file: string): boolean;
}

/**
 * Returns the files that a command reads. `listsNames` means that a later command reads the files whose names this one
 * prints, as in `ls | xargs cat`.
 */
export function readsOf([program = '', ...args]: readonly string[], listsNames: boolean): FileReads {
  const name = basename(program).toLowerCase();
  const read = readers.get(name);
  if (read) return read(args, listsNames);
  return { ...nothing, files: SHOWS_NAMES.test(name) && !listsNames && !takesFile(args) ? [] : args };
}

type Reader = (args: readonly string[], listsNames: boolean) => FileReads;

const nothing: FileReads = { files: [], folders: [], leavesOut: () => true };

const SHOWS_NAMES = /^(?:\[|basename|cd|dirname|echo|ll|la|printf|pwd|readlink|realpath|stat|test|tree|test-path)$/;
/**
 * Checks for a switch like `--fromfile`. With such a switch, even a program in `SHOWS_NAMES` prints the content of a
 * file. For example, `tree --fromfile .env` prints the lines of `.env`.
 */
const takesFile = (args: readonly string[]) => args.some((arg) => /^--[\w-]*(?:file|from)/.test(arg));

const list = (text: string) => text.split(' ');
export const SEARCH_SWITCHES = {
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
};

const grep: Reader = (args) => {
  const search = readArguments(args, SEARCH_SWITCHES.grep);
  const places = searchedPlaces(search);
  const isRecursive = hasSwitch(search, '-r -R -d --recursive --dereference-recursive --directories');
  return {
    files: [...places, ...patternFiles(search)],
    folders: isRecursive ? orHere(places) : [],
    followsLinks: hasSwitch(search, '-R --dereference-recursive'),
    leavesOut: (file) => isExcluded(search, file),
  };
};

const rg: Reader = (args) => {
  const settings = readLines(process.env.RIPGREP_CONFIG_PATH ?? '').filter((line) => line.startsWith('-'));
  const search = readArguments([...settings, ...args], SEARCH_SWITCHES.rg);
  const places = hasSwitch(search, '--files') ? search.operands : searchedPlaces(search);
  const globs = search.switches.filter(({ name }) => /^(?:-g|--i?glob)$/.test(name)).map(({ value }) => value);
  const showsHidden = hasSwitch(search, '-. -u --hidden --unrestricted --type-add --ignore-file');
  return {
    files: [...places, ...patternFiles(search)],
    folders: orHere(places),
    followsLinks: hasSwitch(search, '-L --follow'),
    leavesOut: (file) => isOutsideGlobs(globs, file) ?? (isHidden(file) && !showsHidden && !isShownByProject(file)),
  };
};

const fd: Reader = (args, listsNames) => {
  const search = readArguments(args, SEARCH_SWITCHES.fd);
  const showsHidden = hasSwitch(search, '-H -u --hidden --unrestricted --ignore-file');
  const folders = listsNames ? ['.', ...args] : [];
  return { ...nothing, folders, leavesOut: (file) => isHidden(file) && !showsHidden && !isShownByProject(file) };
};

/**
 * `find` only prints names. So its files count as read only if a later command reads them, as in `find . | xargs cat`.
 */
const find: Reader = (args, listsNames) => {
  const end = args.findIndex((arg) => /^(?:-(?![HLPDO]).*|[(!])$/s.test(arg));
  const starts = end < 0 ? args : args.slice(0, end);
  const lists = args.filter((_, index) => args[index - 1] === '-files0-from');
  if (!listsNames) return { ...nothing, files: lists };
  const followsLinks = args.some((arg) => /^-(?:L|follow)$/.test(arg));
  const leavesOut = (file: string) => findsOthers(args, file);
  return { files: [...starts, ...lists], folders: orHere(starts), followsLinks, leavesOut };
};

const ls: Reader = (args, listsNames) => {
  if (!listsNames) return nothing;
  const listing = readArguments(args);
  const showsHidden = hasSwitch(listing, '-a -A -f --all --almost-all');
  // `ls -A src | xargs cat` lists the names in `src`, but reads the files that have these names in the current folder.
  // So the current folder is included.
  return { files: args, folders: ['.', ...args], leavesOut: (file) => isHidden(file) && !showsHidden };
};

/**
 * In a folder, git usually reads only committed or added files. These are meant to be shared, so the folder is not
 * searched for keys. Switches like `--untracked` make git read other files too.
 */
const git: Reader = (words, listsNames) => {
  const { switches, operands } = readArguments(words, ['-C']);
  const [subcommand = ''] = operands;
  const rest = words.slice(words.indexOf(subcommand) + 1);
  const options = readArguments(rest);
  const isSearch = subcommand === 'grep';
  const files = isSearch ? searchedPlaces(readArguments(rest, SEARCH_SWITCHES.grep)) : words;
  const listsFiles = subcommand === 'ls-files' || subcommand === 'status';
  const showsAll =
    hasSwitch(options, '--no-index --no-exclude-standard --untracked --untracked-files --others --ignored') ||
    (subcommand === 'ls-files' && hasSwitch(options, '-o'));
  if (listsFiles && !listsNames) return nothing;
  const showsSecrets =
    subcommand === 'ls-remote' ||
    (/^(?:config|remote)$/.test(subcommand) && rest.some((word) => SHOWS_SECRETS.test(word)));
  if (showsSecrets) {
    const folders = ['.', ...switches.filter(({ name }) => name === '-C').map(({ value }) => value)];
    return { ...nothing, files: [...words, '~/.gitconfig', ...folders.flatMap(gitConfigsAbove)] };
  }
  if (subcommand !== 'diff') return { files, folders: showsAll ? ['.', ...words] : [], leavesOut: () => false };
  // If a path is outside the repository, `git diff a b` compares any two files or folders, as `diff` does.
  const comparesAny = showsAll || rest.some((word) => /^[/~]|(?:^|\/)\.\.(?:\/|$)/.test(word));
  const leavesOut = (file: string) =>
    !comparesAny && gitConfigsAbove(dirname(file)).some((config) => existsSync(config));
  return { files, folders: showsAll || operands.length > 2 ? words : [], leavesOut };
};

/** Matches an argument with which `git config` or `git remote` prints the addresses of remotes or a password. */
const SHOWS_SECRETS = /^(?:-\w*[lv]|--(?:verbose|list|get-.*)|get-url|show)$|url|header|pass|secret|token/i;

/** Returns where the configuration of the repository can be, in the folder or in one above it. */
function gitConfigsAbove(folder: string): string[] {
  return Array.from({ length: 12 }, (_, level) => `${folder}/${'../'.repeat(level)}.git/config`);
}

const diff: Reader = (args) => {
  const compared = readArguments(args, ['-x', '--exclude', '-X', '--exclude-from']);
  const leavesOut = (file: string) =>
    compared.switches.some(({ name, value }) => /^(?:-x|--exclude)$/.test(name) && keepsOut(value, file));
  const files = args.filter((arg) => !arg.startsWith('--exclude='));
  return { files, folders: compared.operands, followsLinks: true, leavesOut };
};

const anySearch: Reader = (args) => ({ files: args, folders: ['.', ...args], leavesOut: () => false });

const cmdlet: Reader = (args, listsNames) => {
  if (!listsNames) return nothing;
  const valueOf = (parameter: RegExp) => args.filter((_, index) => parameter.test(args[index - 1] ?? ''));
  const excluded = valueOf(/^-exc/i);
  const globs = [...valueOf(/^-(?:fi|i)/i), ...excluded.map((glob) => `!${glob}`)];
  const files = args.filter((arg) => !excluded.includes(arg));
  return { files, folders: ['.', ...args], leavesOut: (file) => isOutsideGlobs(globs, file) === true };
};

/** `xargs` runs its command even if it receives no names. So `xargs cat .env` always prints `.env`. */
const xargs: Reader = (args) => {
  const start = args.findIndex((arg, index) => !arg.startsWith('-') && !/^-0?[nLPI]$/.test(args[index - 1] ?? ''));
  const [program = '', ...others] = args.slice(start);
  // `xargs` adds names to the arguments of `grep`. If such a name is a link, `grep -r` follows it.
  return /^[efz]?grep$/.test(program) ? { ...grep(others, false), followsLinks: true } : { ...nothing, files: others };
};

/** With the switch `-m`, the program `file` reads all files in a folder, and its error messages quote them. */
const fileFormat: Reader = (args, listsNames) =>
  hasSwitch(readArguments(args, ['-F', '-P', '-e', '-f']), '-m --magic-file')
    ? anySearch(args, listsNames)
    : { ...nothing, files: args };

const readers = new Map<string, Reader>([
  ['grep', grep],
  ['egrep', grep],
  ['fgrep', grep],
  ['zgrep', grep],
  ['rgrep', (args) => grep(['-r', ...args], false)],
  ['rg', rg],
  ['ag', anySearch],
  ['ack', anySearch],
  ['fd', fd],
  ['fdfind', fd],
  ['find', find],
  ['file', fileFormat],
  ['ls', ls],
  ['git', git],
  ['diff', diff],
  ['xargs', xargs],
  ['dir', cmdlet],
  ['gci', cmdlet],
  ['get-childitem', cmdlet],
]);

const orHere = (places: readonly string[]) => (places.length > 0 ? places : ['.']);

/**
 * Returns the places in which a search looks. The first word is the searched text, unless a switch such as `-e`
 * contains the text.
 */
export function searchedPlaces({ switches, operands }: Arguments): string[] {
  return operands.slice(switches.some(({ name }) => /^(?:-[ef]|--(?:regexp|file))$/.test(name)) ? 0 : 1);
}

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
  for (let folder = dirname(file); folder !== dirname(folder); folder = dirname(folder)) {
    const lines = IGNORE_FILES.flatMap((name) => readLines(`${folder}/${name}`));
    if (lines.some((line) => /^!.*[^/\s]\s*$/.test(line) && mayLetIn(line.slice(1).trim(), file))) return true;
  }
  return false;
}

function readLines(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').split('\n');
  } catch {
    return []; // missing or unreadable, so the command cannot read it either
  }
}
