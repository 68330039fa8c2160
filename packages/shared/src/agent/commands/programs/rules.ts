import { mayMean, readArguments, shortSwitches } from '../arguments.ts';
import type { Word } from '../words.ts';

/**
 * Returns a reason to refuse the arguments, or undefined. The reason is a sentence without its full stop, and suggests
 * an alternative.
 */
export type Rule = (args: readonly Word[]) => string | undefined;

// The functions below receive a list of switches as a single text, such as '-o --output'. `withValue` lists the
// switches that take a value, so that `-ojson` is read as `-o` with the value `json`, and not as five switches. In the
// list for `only`, such short switches end with `=` instead, as in '-o='.

/**
 * Refuses the switches and words in `forbidden`, and allows all others. Also finds long switches that are shortened or
 * written with `_` instead of `-`.
 */
export function never(forbidden: string, withValue = ''): Rule {
  const switches = forbidden.split(' ');
  const hasWords = switches.some((name) => !name.startsWith('-'));
  return (args) => {
    const unclear = args.find((arg) => arg.hidesSwitches || (hasWords && !arg.isExact));
    if (unclear) return explainUnclear(unclear);
    const found = args.find((arg) => switches.some((name) => mayMean(arg.text, name, withValue)));
    return found && `\`${found.text}\` can make it write or run something. Leave it out`;
  };
}

/** Allows only the switches in `allowed`. Words that are no switches are always allowed. */
export function only(allowed: string): Rule {
  const names = allowed.split(' ');
  const withValue = names.filter((name) => name.endsWith('=')).join(' ');
  const isShort = (letter: string) =>
    /\d/.test(letter) || names.includes(`-${letter}`) || names.includes(`-${letter}=`);
  const isAllowed = (text: string) =>
    names.includes(text) ||
    names.includes(text.replace(/=.*/s, '')) ||
    (!text.startsWith('--') && shortSwitches(text, withValue).every(isShort));
  return all(hidesNoSwitch, (args) => {
    const found = args.find(({ text }) => /^-./s.test(text) && text !== '--' && !isAllowed(text));
    return found && `\`${found.text}\` is not among the switches that are known to read only. Leave it out`;
  });
}

/** Refuses words that the shell may expand to switches. */
export function hidesNoSwitch(args: readonly Word[]): string | undefined {
  const unclear = args.find((arg) => arg.hidesSwitches);
  return unclear && explainUnclear(unclear);
}

/**
 * Allows at most `count` words, counted from the first one that is no switch. Later switches count too, because some
 * systems treat them as file names. There, `uniq a -c` writes its result to a file named `-c`.
 */
export function atMost(count: number, why: string, withValue = ''): Rule {
  return (args) => {
    const unclear = args.find((arg) => !arg.isExact);
    if (unclear) return explainUnclear(unclear);
    const [first] = operandsOf(args, withValue);
    return first && args.length - args.indexOf(first) > count ? why : undefined;
  };
}

export function all(...rules: Rule[]): Rule {
  return (args) => {
    for (const rule of rules) {
      const objection = rule(args);
      if (objection) return objection;
    }
    return undefined;
  };
}

/**
 * Applies the rule that `table` contains for the subcommand. A subcommand that is not in `table` needs no rule here,
 * because only the user's own permission rules can allow it.
 */
export function subcommands(table: Record<string, Rule>): Rule {
  const rules = new Map(Object.entries(table).flatMap(([names, rule]) => names.split(' ').map((name) => [name, rule])));
  return ([subcommand, ...args]) => {
    if (!subcommand) return undefined;
    if (!subcommand.isExact) return explainUnclear(subcommand);
    const rule = rules.get(subcommand.text);
    if (rule) return rule(args);
    // A permission rule that ends with `get\b` also matches `get-all`. The rule is meant only for `get`, so `get-all`
    // is refused.
    const beginning = /^\w+/.exec(subcommand.text)?.[0] ?? '';
    return rules.has(beginning) ? `\`${subcommand.text}\` is another command than \`${beginning}\`` : undefined;
  };
}

/** Returns the words that are neither switches nor their values. */
export function operandsOf(args: readonly Word[], withValue = ''): Word[] {
  return readArguments(args, withValue.split(' ')).operands;
}

function explainUnclear({ text }: Word): string {
  const instead = /^[*?]/.test(text) ? `Write \`./${text}\`` : 'Write out what it stands for';
  return `\`${text}\` may turn into switches that do more. ${instead}`;
}
