import type { Word } from '../words.ts';
import { findPlaceholder, findXargsCommand, splitExec } from '../xargs.ts';
import { readingAwk } from './awk-script.ts';
import { listingImages, readingPdf, readingSed } from './files.ts';
import { atMost, hidesNoSwitch, never, only, type Rule } from './rules.ts';

// Small programs that are often combined with others. They only read, and are allowed without a permission rule.

const anything: Rule = () => undefined;
const byName = (names: string, rule: Rule, program = '') =>
  names.split(' ').map((name): [string, Rule] => [program + name, rule]);

/** The rules of programs, and of subcommands such as `git grep`. */
const rules = new Map<string, Rule>([
  ...byName('true false : basename dirname realpath readlink diff cmp comm nl tac rev od cksum seq sleep', anything),
  ...byName('md5sum sha1sum sha256sum sha512sum hexdump strings paste join fold nproc getconf egrep fgrep', anything),
  ...byName('shasum b2sum cal expr factor bc fmt expand', anything),
  // These switches make them print files that the command does not name.
  ...byName('zcat bzcat xzcat', never('-r --recursive --files --files0')),
  ...byName('[ test', testing),
  ...byName('awk gawk mawk', readingAwk),
  ['base64', never('-o --output', '-b -i -w')],
  ['sed', readingSed],
  ...byName('pdfinfo pdffonts', anything),
  ['pdftotext', readingPdf],
  ['pdfimages', listingImages],
  ['shuf', never('-o --output', '-n -i')],
  ['iconv', never('-o --output', '-f -t')],
  ['nkf', only('-w -s -e -j -W -S -E -J -L -Z -d -c -g -m -u -x --guess')],
  ['unzip', listingArchive(/^-[lpvt]$/)],
  ['tar', listingArchive(/^-?t[vzjJ]*f$/, 1)],
  ['lsof', only('-i= -s= -p= -n -P -t -a')],
  ['ip a', atMost(0, 'A word behind it could change an address')],
  ['xxd', atMost(1, 'The second file is written to', '-c -g -l -s -o -n')],
  ['command -v', hidesNoSwitch],
  ...byName('merge-base name-rev count-objects check-ignore for-each-ref', anything, 'git '),
  ['git rev-list', never('--output')],
  ['git cat-file', never('--textconv --filters')],
  ['git grep', never('-O --open-files-in-pager --ext-grep --textconv', '-e -f -m -A -B -C')],
  ['git config', readingSetting],
  ['git worktree', (args) => (args[0]?.text === 'list' ? undefined : 'Only `list` changes nothing')],
  ['python -I', indentingJson],
  ['python3 -I', indentingJson],
]);

export const HELPERS: ReadonlySet<string> = new Set([...rules.keys()].map((name) => name.replace(/ .*/, '')));

export function isHelper(program: string, args: readonly Word[]): boolean {
  const [subcommand, ...rest] = args;
  const ofSubcommand = rules.get(`${program} ${subcommand?.text}`);
  if (ofSubcommand) return ofSubcommand(rest) === undefined;
  const rule = rules.get(program);
  return rule !== undefined && rule(args) === undefined;
}

/**
 * Allows a command such as `unzip -l FILE` or `tar -tf FILE`. Any other switch could unpack files or run a program, and
 * `tar` would open a file like `host:name` on another computer.
 */
function listingArchive(allowed: RegExp, mostNames = Infinity): Rule {
  return ([action, ...names]) =>
    action?.isExact &&
    allowed.test(action.text) &&
    names.length <= mostNames &&
    names.every(({ text, isSingle, hidesSwitches }) => isSingle && !hidesSwitches && /^[^-:][^:]*$/.test(text))
      ? undefined
      : 'Only list it';
}

/**
 * Allows `git config --global user.name`, which prints the setting. With any word after the name, it would change the
 * setting: `git config user.name --global` sets it to `--global`.
 */
function readingSetting(args: readonly Word[]): string | undefined {
  const isPlace = ({ text }: Word) => /^--(?:get|global|local|system|show-origin)$/.test(text);
  const first = args.findIndex((arg) => !isPlace(arg));
  const [name, ...others] = first < 0 ? [] : args.slice(first);
  const isList = /^(?:-l|--list)$/.test(name?.text ?? '') && others.every(isPlace);
  const isName = name?.isExact && /^[a-z][\w-]*\./i.test(name.text) && others.length === 0;
  return isList || isName ? undefined : 'Name one setting, and nothing else';
}

/**
 * Allows `python -I -m json.tool`. Without `-I`, Python could load and run a file `json.py` from the current folder.
 */
function indentingJson([module, name, ...args]: readonly Word[]): string | undefined {
  const isTool = module?.text === '-m' && name?.text === 'json.tool';
  return isTool ? atMost(1, 'The second file is written to', '--indent')(args) : 'Another program';
}

/**
 * Allows a single check of a file or text, such as `[ -f a ]`. Comparisons of numbers are refused, because some shells
 * run `rm f` in `[ 1 -eq 'x[$(rm f)]' ]`. The operator `-v` is refused for the same reason, and so is any operator in a
 * variable, because it could be `-v`.
 */
function testing(args: readonly Word[]): string | undefined {
  const words = args.at(-1)?.text === ']' ? args.slice(0, -1) : args;
  const [first, second, ...others] = words[0]?.text === '!' ? words.slice(1) : words;
  const isOperator = (word: Word | undefined, operators: RegExp) => word?.isExact && operators.test(word.text);
  const isQuestion =
    words.every(({ isSingle }) => isSingle) &&
    (others.length === 0
      ? !second || isOperator(first, /^-[defhnrswxzL]$/)
      : others.length === 1 && isOperator(second, /^(?:==?|!=|-[no]t|-ef)$/));
  return isQuestion ? undefined : 'Ask one question about a file or a text';
}

/** Programs that only read, whatever their arguments are. So they may receive names that are unknown here. */
const INERT = /^(?:basename|cat|dirname|du|grep|head|ls|stat|tail|wc)$/;

const XARGS_SWITCHES = /^(?:-(?:[0rtx]+|[0rt]*[nLPI] ?[^ ]+|d ?(?:\\n|\n))(?: |$))*$/;

/**
 * Returns the commands that a call of `xargs` or `find -exec` consists of. Returns null if the names that they receive
 * could make one of them do more than read.
 */
export function commandsWithNames(words: readonly Word[]): (readonly Word[])[] | null {
  const [program] = words;
  if (program?.text === 'find') {
    const [search, ...runs] = splitExec(words);
    // A word that the shell expands could become the `;` after which `find` reads its own arguments again. With
    // `-execdir`, the command runs in another folder, so its files would be unknown.
    const isKnown =
      runs.flat().every(({ text, isExact }) => isExact && text !== '+') &&
      !words.some(({ text }) => /^-(?:exec|ok)dir$/.test(text));
    return search && runs.length > 0 && isKnown ? [search, ...runs] : null;
  }
  if (program?.text !== 'xargs') return null;
  const texts = words.map(({ text }) => text);
  const start = findXargsCommand(texts);
  const command = words.slice(start);
  const [name] = command;
  const isKnown =
    words.slice(1, start).every(({ text, isExact }) => isExact && !text.includes(' ')) &&
    XARGS_SWITCHES.test(texts.slice(1, start).join(' '));
  if (!isKnown || !name?.isExact || !INERT.test(name.text)) return null;
  // Some versions of `xargs` also replace the placeholder in the name of the program.
  const placeholder = findPlaceholder(texts);
  return placeholder !== undefined && name.text.includes(placeholder) ? null : [command];
}
