import { is, type Node, type Script, type WordNode } from './syntax.ts';

/**
 * A word of a shell command. The shell can expand a word before the program receives it. For example, `$NAME` becomes a
 * value and `*.ts` becomes the names of files.
 */
export interface Word {
  /** The word without its quotes. Variables and patterns are not expanded. */
  text: string;
  /** True if the shell expands nothing in the word, so that the program receives exactly `text`. */
  isExact: boolean;
  /** True if the program receives exactly one word. `*.ts` can become several. */
  isSingle: boolean;
  /** True if the shell may expand the word to switches. For example, `*` becomes `-r` if there is a file named `-r`. */
  hidesSwitches: boolean;
}

export function readWord(node: WordNode, textOf: Script['textOf']): Word {
  const pieces = node.Parts.flatMap((part) => piecesOf(part, textOf));
  const text = pieces.map((piece) => piece.text).join('');
  const shape = pieces.map((piece) => piece.shape).join('');
  const filledIn = node.Parts.filter((part) => !is(part, 'SglQuoted')).map(textOf);
  if (ZSH_ONLY.test(filledIn.join(''))) return { text, isExact: false, isSingle: false, hidesSwitches: true };
  const isSingle = !/[¤*?]/.test(shape) && !isPattern(shape);
  const isExact = isSingle && !/[$§]/.test(shape);
  return { text, isExact, isSingle, hidesSwitches: !isExact && (shape.includes('¤') || !HIDES_NO_SWITCH.test(shape)) };
}

/**
 * A part of a word. `shape` shows what the shell may expand in it. Quoted characters become `x`, except dashes. A
 * variable becomes one of these signs:
 * - `§` if its value is a path that no command can choose, such as `$HOME`
 * - `$` if its value is unknown, but certainly a single word
 * - `¤` if its value is unknown and can be several words
 * For example, the parts of `"a b"$HOME/*` have the shapes `xxx`, `§` and `/*`.
 */
interface Piece {
  text: string;
  shape: string;
}

/** Checks for a pattern that the shell expands, such as `[ab]`, `{a,b}` or `{1..9}`. `HEAD@{1}` is no such pattern. */
function isPattern(shape: string): boolean {
  const inBraces = shape.slice(shape.indexOf('{') + 1, shape.lastIndexOf('}') + 1);
  return (
    (shape.lastIndexOf(']') > shape.indexOf('[') && shape.includes('[')) ||
    (shape.includes('{') && /,|\.\./.test(inBraces))
  );
}

// Matches the `shape` of a word that cannot become an unexpected switch. For example, `src/*` always begins with `src`,
// but `*` can become `-r`.
const HIDES_NO_SWITCH = new RegExp(
  [
    '^[^-$*?[{]', // src/*
    '^--[\\w-]+=', // --glob=*.ts
    '^\\{\\w[\\w./]*(?:,\\w[\\w./]*)+\\}', // {src,test}/x
  ].join('|'),
  's',
);

// `$HOME` always contains the same path. An earlier command can choose the value of other variables. For example, `$_`
// is the last word of the previous command.
const FIXED_VARIABLE = /^\$\{?HOME\}?$/;
// `$PWD` is a path that starts with a slash, so it is never a switch. Without quotes it can become several words,
// because the path can contain spaces.
const FOLDER_VARIABLE = /^\$\{?PWD\}?$/;

// The shell on macOS is zsh. It expands `$=name` to several words, and `$name[2,9]` and `$name:t` to a part of the
// value, even in double quotes. So a word with one of these forms is never treated as a single known text.
const ZSH_ONLY = /\$(?:[=~^+]|\w+[:[])/;

function piecesOf(part: Node, textOf: Script['textOf']): Piece[] {
  if (is(part, 'Lit')) return bareText(part.Value);
  if (is(part, 'SglQuoted')) return [part.Dollar ? escapedText(part.Value) : quoted(part.Value)];
  if (is(part, 'DblQuoted')) return part.Parts.map((inner) => pieceInQuotes(inner, textOf));
  const text = textOf(part);
  return [{ text, shape: FIXED_VARIABLE.test(text) ? '§' : '¤' }];
}

function pieceInQuotes(part: Node, textOf: Script['textOf']): Piece {
  if (is(part, 'Lit')) return quoted(part.Value.replace(/\\(?:([$`"\\])|\n)/g, '$1'));
  const text = textOf(part);
  return { text, shape: FIXED_VARIABLE.test(text) || FOLDER_VARIABLE.test(text) ? '§' : '$' };
}

function bareText(source: string): Piece[] {
  return (source.match(/\\.|[^\\]+|\\$/gs) ?? []).map((text) => {
    if (text === '\\\n') return quoted('');
    // Some shells keep a backslash at the end of the command, and others remove it. So the value is unknown, and the
    // backslash gets the shape `$`.
    if (text === '\\') return { text, shape: '$' };
    return text.startsWith('\\') ? quoted(text.slice(1)) : { text, shape: text };
  });
}

const ESCAPES = new Map([
  ['\\n', '\n'],
  ['\\r', '\r'],
  ['\\t', '\t'],
  ['\\\\', '\\'],
  ["\\'", "'"],
  ['\\"', '"'],
]);

/**
 * Returns the text of `$'…'`, in which the shell replaces escapes such as `\n`. Shells differ in the escapes that are
 * not in `ESCAPES`. So the value of a text with such an escape is unknown, and the text gets the shape `$`.
 */
function escapedText(source: string): Piece {
  if (hasUnknownEscape(source)) return { text: source, shape: '$' };
  return quoted(source.replace(/\\./gs, (escape) => ESCAPES.get(escape) ?? escape));
}

/** Checks the text between the quotes of `$'…'`. */
export function hasUnknownEscape(source: string): boolean {
  return (source.match(/\\./gs) ?? []).some((escape) => !ESCAPES.has(escape));
}

function quoted(text: string): Piece {
  return { text, shape: text.replace(/[^-]/g, 'x') };
}
