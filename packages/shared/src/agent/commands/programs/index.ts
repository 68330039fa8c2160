import type { Word } from '../words.ts';
import { ruleOfCmdlet } from './cmdlets.ts';
import { fileRules } from './files.ts';
import { gitRule } from './git.ts';
import { packageRules } from './packages.ts';
import { HELPERS } from './helpers.ts';
import type { Rule } from './rules.ts';
import { serviceRules } from './services.ts';

export { remotesByName, skipGitSwitches } from './git.ts';
export * from './helpers.ts';
export * from './help.ts';

const shortName: Rule = () => 'A short name can stand for something else here, like `git commit`. Use the full one';

const rules = new Map<string, Rule>(
  Object.entries({
    ...fileRules,
    ...packageRules,
    ...serviceRules,
    git: gitRule,
    python: readingPython,
    python3: readingPython,
  }),
);
for (const name of ['gc', 'gcm', 'gci', 'gps', 'gsv']) rules.set(name, shortName);

/** Checks whether the program has a row here. The name must be in lower case. */
export const isKnownProgram = (name: string) => rules.has(name) || HELPERS.has(name);

const ANSWERS_VERSION = /^(?:node|npm|yarn|pnpm|bun|python3?|ruby|rustc|cargo|java|dotnet|php|perl)$/;

/**
 * Returns a reason to refuse a command that a permission rule allows. With certain arguments, a program that normally
 * only reads can write files or run other programs.
 */
export function objectToArguments(program: string, args: readonly Word[]): string | undefined {
  const name = program.replace(/^.*\//s, '').toLowerCase();
  if (ANSWERS_VERSION.test(name) && /^(?:--?version|-[vV])$/.test(args[0]?.text ?? '')) {
    return args.length === 1 ? undefined : 'Ask for the version with nothing behind it';
  }
  return (rules.get(name) ?? ruleOfCmdlet(name))?.(args);
}

function readingPython([first, module]: readonly Word[]): string | undefined {
  return first?.text === '-m' && module?.text === 'json.tool'
    ? "It loads files of the folder that are named like Python's own modules. Write `python -I -m json.tool`"
    : undefined;
}
