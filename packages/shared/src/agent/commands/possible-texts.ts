/** The most texts that are returned for one word. Only a word that is meant to slow down the check has more. */
const MAX_TEXTS = 100;
/** The longest path that a system accepts. */
export const MAX_PATH_LENGTH = 4096;

/**
 * Replaces a part of a word that is unknown until the command runs, such as `$(date)`. Used as a pattern, it matches
 * every text, even one that starts with a dot. A single `*` does not match a dot at the start, as in the shell.
 */
export const ANY_TEXT = '**';

/** Makes a pattern match names that start with a dot too, as PowerShell does. */
export function withHiddenNames(pattern: string): string {
  return pattern.replace(/(?<=^|[\\/])(?=[*?[])/g, ANY_TEXT);
}

/** Replaces `$PWD` in a word, because the folder can change while a script runs. `GuardedFiles` inserts the folder. */
export const CURRENT_FOLDER = '~+';

/** The possible values of each variable, by its name. */
export type Variables = ReadonlyMap<string, readonly string[]>;

const VARIABLE = /\$(?:env:)?(\w+)|\$\{(?:env:)?(\w+)(?::?[-=+?]([^{}]*))?\}/i;
const CHOICE = /\{([^{}]*,[^{}]*)\}/;
/** Expansions whose result is known only when the command runs. */
const UNKNOWN = /\$\([^]*\)|`[^`]*`|\$\{[^{}]*\}|\$[^\w]|\{[^{}]*\.\.[^{}]*\}|[@+!]\([^()]*\)/g;

/**
 * Returns the texts to which a shell can expand a word, one for each value of its variables and each choice in `{a,b}`.
 * `ANY_TEXT` replaces the parts that are unknown until the command runs.
 */
export function possibleTexts(word: string, variables: Variables): string[] {
  if (word.length > MAX_PATH_LENGTH) return [];
  let texts = [word];
  for (let round = 0; round < 10; round++) {
    const next = texts.flatMap((text) => resolveFirst(text, variables)).slice(0, MAX_TEXTS);
    if (next.length === texts.length && next.every((text, index) => text === texts[index])) break;
    texts = next;
  }
  return texts.map((text) => text.replace(UNKNOWN, ANY_TEXT));
}

/** Checks whether the word has more possible texts than `possibleTexts` returns. */
export function hasMoreTexts(word: string, variables: Variables): boolean {
  const texts = possibleTexts(word, variables);
  return texts.length === 0 || texts.length >= MAX_TEXTS || texts.some((text) => /\$\w|\{[^{}]*,/.test(text));
}

/**
 * Checks whether the word contains a variable that neither the environment nor this script sets. An earlier command can
 * have set it, because some runtimes keep their shell between commands.
 */
export function namesUnknownVariable(word: string, variables: Variables): boolean {
  return [...word.matchAll(/\$\{?([a-z_]\w*)/gi)].some(([, name = '']) => valuesOf(name, variables).length === 0);
}

function resolveFirst(text: string, variables: Variables): string[] {
  const variable = VARIABLE.exec(text);
  const choice = variable ? null : CHOICE.exec(text);
  const found = variable ?? choice;
  if (!found) return [text];
  const [whole, name = '', nameInBraces = name, otherwise] = found;
  const values = choice
    ? name.split(',')
    : [...valuesOf(nameInBraces, variables), ...(otherwise === undefined ? [] : [otherwise])];
  const [before, after] = [text.slice(0, found.index), text.slice(found.index + whole.length)];
  return (values.length > 0 ? values : [ANY_TEXT]).map((value) => before + value + after);
}

function valuesOf(name: string, variables: Variables): string[] {
  if (name === 'PWD') return [CURRENT_FOLDER];
  // `$_` is the last word of the previous command, and `$OLDPWD` is the previous folder. Only the shell knows them.
  if (name === '_' || name === 'OLDPWD') return [];
  const inherited = process.env[name];
  return [...(inherited === undefined ? [] : [inherited]), ...(variables.get(name) ?? [])];
}

const ASSIGNMENT = /(?:^|[^\w-])(\w+)\s*:?=\s*("[^"]*"|'[^']*'|[^\s;|&()}]+)|\bfor\s+(\w+)\s+in\s+([^;\n]*)/g;

/** Returns the values that a script assigns to variables, as they are written in the script. */
export function assignedTexts(script: string): Variables {
  const variables = new Map<string, string[]>();
  for (const [, name, value = '', item, items = ''] of script.matchAll(ASSIGNMENT)) {
    const values = item ? items.split(/\s+/) : [value];
    const key = name ?? item ?? '';
    variables.set(key, [...(variables.get(key) ?? []), ...values.map((text) => text.replace(/^(["'])(.*)\1$/s, '$2'))]);
  }
  return variables;
}
