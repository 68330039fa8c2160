/** More would come only from a text that is made to take long. */
const MAX_TEXTS = 100;
/** No path is longer. */
export const MAX_PATH_LENGTH = 4096;

/** A star stands for what one folder has, as in the shell. This stands for any text, also one that begins with a dot. */
export const ANY_TEXT = '**';

/** The texts that each variable may hold, by its name. */
export type Variables = ReadonlyMap<string, readonly string[]>;

const VARIABLE = /\$(?:env:)?(\w+)|\$\{(?:env:)?(\w+)(?::?[-=+?]([^{}]*))?\}/i;
const CHOICE = /\{([^{}]*,[^{}]*)\}/;
/** What only running the command could tell. */
const UNKNOWN = /\$\([^]*\)|`[^`]*`|\$\{[^{}]*\}|\$[^\w]|\{[^{}]*\.\.[^{}]*\}|[@+!]\([^()]*\)/g;

/**
 * What a shell can make of a word: one text for each value of its variables, and for each choice in `{a,b}`. Stars stand
 * for what is not known.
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

/** Whether a word stands for more texts than `possibleTexts` gives. */
export function hasMoreTexts(word: string, variables: Variables): boolean {
  const texts = possibleTexts(word, variables);
  return texts.length === 0 || texts.length >= MAX_TEXTS || texts.some((text) => /\$\w|\{[^{}]*,/.test(text));
}

/** Whether a variable in the word has got its value elsewhere: some runtimes keep a shell from one command to the next. */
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
  if (name === 'PWD') return ['.'];
  // The shell sets them itself: to the last word of the command before, and to the folder before.
  if (name === '_' || name === 'OLDPWD') return [];
  const inherited = process.env[name];
  return [...(inherited === undefined ? [] : [inherited]), ...(variables.get(name) ?? [])];
}

const ASSIGNMENT = /(?:^|[^\w-])(\w+)\s*:?=\s*("[^"]*"|'[^']*'|[^\s;|&()}]+)|\bfor\s+(\w+)\s+in\s+([^;\n]*)/g;

/** The values that a script gives to variables, as they are written there. */
export function assignedTexts(script: string): Variables {
  const variables = new Map<string, string[]>();
  for (const [, name, value = '', item, items = ''] of script.matchAll(ASSIGNMENT)) {
    const values = item ? items.split(/\s+/) : [value];
    const key = name ?? item ?? '';
    variables.set(key, [...(variables.get(key) ?? []), ...values.map((text) => text.replace(/^(["'])(.*)\1$/s, '$2'))]);
  }
  return variables;
}
