import type { Word } from '../words.ts';
import { atMost, never, type Rule } from './rules.ts';

// Small programs that hold the others together. They only read, and need no permission rule.

const anything: Rule = () => undefined;

const rules = new Map<string, Rule>(
  Object.entries({
    '[': testing,
    test: testing,
    python: indentingJson,
    python3: indentingJson,
    git: ([subcommand, ...args]) => (subcommand?.text === 'grep' ? searching(args) : 'Another subcommand'),
  }),
);
for (const name of 'true false : basename dirname realpath readlink diff cmp comm nl tac rev od cksum md5sum sha1sum sha256sum seq'.split(
  ' ',
)) {
  rules.set(name, anything);
}

export function isHelper(program: string, args: readonly Word[]): boolean {
  const rule = rules.get(program);
  return rule !== undefined && rule(args) === undefined;
}

const searching = never('-O --open-files-in-pager --ext-grep --textconv', '-e -f -m -A -B -C');

/** With `-I` Python loads nothing from the folder where it runs. */
function indentingJson(args: readonly Word[]): string | undefined {
  const isIsolated = ['-I', '-m', 'json.tool'].every((text, at) => args[at]?.text === text);
  return isIsolated ? atMost(1, 'The second file is written to', '--indent')(args.slice(3)) : 'Another program';
}

/**
 * One question about a file or a text. To compare numbers, some shells work out what stands in the words, and run the
 * `$(…)` in it; so does `-v`, which a variable may hide where an operator is expected.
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

/** Whatever their arguments are. */
const INERT = /^(?:basename|cat|dirname|du|grep|head|ls|stat|tail|wc)$/;

const XARGS_SWITCH = /^-(?:[0rt]+|[nLPI].+|0?[nLPI])$/;

/** What `xargs` runs. Null when the words that it adds, which nobody knows, could do something. */
export function commandOfXargs([program, ...args]: readonly Word[]): readonly Word[] | null {
  if (program?.text !== 'xargs') return null;
  let start = 0;
  while (XARGS_SWITCH.test(args[start]?.text ?? '')) start += /^-0?[nLPI]$/.test(args[start]?.text ?? '') ? 2 : 1;
  const command = args.slice(start);
  const [first] = command;
  return first?.isExact && INERT.test(first.text) ? command : null;
}
