import { basename } from 'node:path';
import { ANY_TEXT } from './possible-texts.ts';

// `xargs` runs a command with the names that it receives. `find -exec` does the same, so it is read as two commands:
// `find . -exec cat {} +` becomes `find . -print` and `xargs -I{} cat {}`.

interface WithText {
  text: string;
}

/** Returns the position of the command that `xargs` runs. */
export function findXargsCommand(call: readonly string[]): number {
  const isSwitch = (word: string) => word.startsWith('-');
  const start = call.findIndex(
    (word, index) => index > 0 && !isSwitch(word) && !/^-[0rtx]*[nLPIadEs]$/.test(call[index - 1] ?? ''),
  );
  return start < 0 ? call.length : start;
}

/**
 * Returns the text that `xargs` replaces by each name, such as `%` in `xargs -I% cat src/%`. If several are given, only the
 * last one counts.
 */
export function findPlaceholder(call: readonly string[]): string | undefined {
  return /.* -[0rtx]*I ?(\S+)/s.exec(call.slice(0, findXargsCommand(call)).join(' '))?.[1];
}

/** Matches a switch of `find` or `fd` after which a command follows. */
const EXEC = new Map([
  ['find', /^-(?:exec|ok)(?:dir)?$/],
  ['fd', /^-\w*[xX]$|^--exec/],
  ['fdfind', /^-\w*[xX]$|^--exec/],
]);

/** Separates a command such as `find . -exec cat {} +` from the commands that it runs. Returns any other one alone. */
export function splitExec<W extends WithText>(call: readonly W[]): (readonly W[])[] {
  const program = call.findIndex(({ text }) => EXEC.has(basename(text)));
  const exec = EXEC.get(basename(call[program]?.text ?? ''));
  const start = call.findIndex(({ text }, index) => index > program && exec?.test(text));
  const word = call[start];
  if (!word) return [call];
  const end = call.findIndex(
    ({ text }, index) => index > start && (text === ';' || (text === '+' && call[index - 1]?.text === '{}')),
  );
  const [inner, rest] = end < 0 ? [call.slice(start + 1), []] : [call.slice(start + 1, end), call.slice(end + 1)];
  const newWord = (text: string) => ({ ...word, text });
  return [
    ...splitExec([...call.slice(0, start), newWord('-print'), ...rest]),
    [newWord('xargs'), newWord('-I{}'), ...inner],
  ];
}

/**
 * Replaces the placeholder in words such as `src/%` in `xargs -I% cat src/%`, because they can become any path in `src`.
 * A word such as `%` or `./%` stays, because it becomes a name that another command prints.
 */
export function withAnyName<W extends WithText & { isExact: boolean }>(call: readonly W[]): readonly W[] {
  if (call[0]?.text !== 'xargs') return call;
  const texts = call.map(({ text }) => text);
  const start = findXargsCommand(texts);
  const placeholder = findPlaceholder(texts);
  if (!placeholder) return call;
  const isLonger = ({ text }: W, index: number) =>
    index >= start && text.includes(placeholder) && text.replace(/^\.\//, '') !== placeholder;
  return call.map((word, index) =>
    isLonger(word, index) ? { ...word, text: word.text.replaceAll(placeholder, ANY_TEXT), isExact: false } : word,
  );
}
