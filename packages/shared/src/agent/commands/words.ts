import { is, type Node, type Script, type WordNode } from './syntax.ts';

/** A word of a command, as the program receives it. */
export interface Word {
  /** The word without its quotes. Variables and patterns are not expanded. */
  text: string;
  /** The program receives exactly this text. */
  isExact: boolean;
  /** The program receives exactly one word. */
  isSingle: boolean;
  /** The shell may expand the word to switches. For example, `*` becomes `-r` if there is a file named `-r`. */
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
 * A part of a word. `shape` is the text in a form that shows what the shell may expand. Quoted characters become `x`,
 * except dashes. Variables become `§` if they contain a path or name that no command can choose, `$` for any single
 * word, and `¤` for any number of words. For example, the shape of `"a b"$HOME/*` is `xxx§/*`.
 */
interface Piece {
  text: string;
  shape: string;
}

/** Checks for `[ab]`, `{a,b}` or `{1..9}`, but not `HEAD@{1}`. */
function isPattern(shape: string): boolean {
  const inBraces = shape.slice(shape.indexOf('{') + 1, shape.lastIndexOf('}') + 1);
  return (
    (shape.lastIndexOf(']') > shape.indexOf('[') && shape.includes('[')) ||
    (shape.includes('{') && /,|\.\./.test(inBraces))
  );
}

// Matches the shapes of words that cannot become an unknown switch. Every word to which they expand starts with a
// harmless character, or with the name of a long switch.
const HIDES_NO_SWITCH = new RegExp(
  [
    '^[^-$*?[{]', // src/*
    '^--[\\w-]+=', // --glob=*.ts
    '^\\{\\w[\\w./]*(?:,\\w[\\w./]*)+\\}', // {src,test}/x
  ].join('|'),
  's',
);

// `$HOME` always contains the same path. Other variables can contain text from a command. For example, `$_` is the last
// word of the previous one.
const FIXED_VARIABLE = /^\$\{?HOME\}?$/;
// `$PWD` starts with a slash, so it is never a switch. It is a single word only in quotes, because it can contain
// spaces.
const FOLDER_VARIABLE = /^\$\{?PWD\}?$/;

// The shell on macOS is zsh. It expands `$=name` to several words, and `$name[2,9]` and `$name:t` to a part of the
// value, even in double quotes.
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
    // A backslash at the end of the command counts as unknown, because some shells keep it and others remove it.
    if (text === '\\') return { text, shape: '$' };
    return text.startsWith('\\') ? quoted(text.slice(1)) : { text, shape: text };
  });
}

const ESCAPES = new Map([
  ['\\n', '\n'],
  ['\\t', '\t'],
  ['\\\\', '\\'],
  ["\\'", "'"],
  ['\\"', '"'],
]);

/**
 * Returns the text of `$'…'`. The text counts as unknown if it contains an escape that is not in `ESCAPES`, because
 * shells differ in these escapes, and some end the text at a NUL.
 */
function escapedText(source: string): Piece {
  const escapes = source.match(/\\./gs) ?? [];
  if (!escapes.every((escape) => ESCAPES.has(escape))) return { text: source, shape: '$' };
  return quoted(source.replace(/\\./gs, (escape) => ESCAPES.get(escape) ?? escape));
}

function quoted(text: string): Piece {
  return { text, shape: text.replace(/[^-]/g, 'x') };
}
