import { is, type Node, type Script, type WordNode } from './syntax.ts';

/** A word of a command, as the program receives it. */
export interface Word {
  /** The word without its quotes. Variables and patterns are not expanded. */
  text: string;
  /** The program receives exactly this text. */
  isExact: boolean;
  /** The program receives exactly one word. */
  isSingle: boolean;
  /** The shell may expand the word to switches that the text does not contain. */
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
  return { text, isExact, isSingle, hidesSwitches: !isExact && (shape.includes('¤') || !BEGINS_HARMLESS.test(shape)) };
}

/**
 * A part of a word. `shape` is the text in a form that shows what the shell may expand. Quoted characters become `x`,
 * except dashes. Variables become `§` if they contain a path or name that no command can choose, `$` for any single
 * word, and `¤` for any number of words.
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

// Each alternative ensures that every resulting word starts with a harmless character, or with the name of a long
// switch.
const BEGINS_HARMLESS = new RegExp(
  [
    '^[^-$*?[{]', // src/*
    '^--[\\w-]+=', // --glob=*.ts
    '^\\{\\w[\\w./]*(?:,\\w[\\w./]*)+\\}', // {src,test}/x
  ].join('|'),
  's',
);

// Other variables can contain text from a command. For example, `$_` is the last word of the previous one.
const FIXED_VARIABLE = /^\$\{?HOME\}?$/;
// The name of a folder can contain spaces, but always starts with a slash.
const FOLDER_VARIABLE = /^\$\{?PWD\}?$/;

// macOS runs commands in zsh, which splits `$=name`, and uses parts of `$name[2,9]` and `$name:t` even in double
// quotes.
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
    // A backslash at the end of the command. Some shells keep it and others remove it.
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
 * Returns the text of `$'…'`. Other escapes count as unknown, because shells differ in them and some end the text at a
 * NUL.
 */
function escapedText(source: string): Piece {
  const escapes = source.match(/\\./gs) ?? [];
  if (!escapes.every((escape) => ESCAPES.has(escape))) return { text: source, shape: '$' };
  return quoted(source.replace(/\\./gs, (escape) => ESCAPES.get(escape) ?? escape));
}

function quoted(text: string): Piece {
  return { text, shape: text.replace(/[^-]/g, 'x') };
}
