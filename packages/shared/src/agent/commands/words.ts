import { is, type Node, type Script, type WordNode } from './syntax.ts';

/** A word of a command, as the program will get it. */
export interface Word {
  /** Without its quotes. Variables and patterns stay as they are written. */
  text: string;
  /** The program gets this text and nothing else. */
  isExact: boolean;
  /** The program gets one word. */
  isSingle: boolean;
  /** The shell may make switches of it that the text does not show. */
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
 * The shape is the text with an `x` for every character in quotes (a dash stays a dash), and one character for what a
 * variable gives: `§` for a path or name that no command chooses, `$` for any one word, `¤` for any number of words.
 */
interface Piece {
  text: string;
  shape: string;
}

/** `[ab]`, `{a,b}`, `{1..9}`; not `HEAD@{1}`. */
function isPattern(shape: string): boolean {
  const inBraces = shape.slice(shape.indexOf('{') + 1, shape.lastIndexOf('}') + 1);
  return (
    (shape.lastIndexOf(']') > shape.indexOf('[') && shape.includes('[')) ||
    (shape.includes('{') && /,|\.\./.test(inBraces))
  );
}

// Each branch makes sure of the first character of every word that comes out, or of the name of a long switch.
const BEGINS_HARMLESS = new RegExp(
  [
    '^[^-$*?[{]', // src/*
    '^--[\\w-]+=', // --glob=*.ts
    '^\\{\\w[\\w./]*(?:,\\w[\\w./]*)+\\}', // {src,test}/x
  ].join('|'),
  's',
);

// Other variables may have got their value from a command: `$_` is the last word of the one before.
const FIXED_VARIABLE = /^\$\{?HOME\}?$/;
// The name of a folder may have blanks in it, but it begins with a slash.
const FOLDER_VARIABLE = /^\$\{?PWD\}?$/;

// macOS runs commands in zsh. It splits `$=name`, and takes parts of `$name[2,9]` and `$name:t`, also in double quotes.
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
    // With a backslash the command ends. One shell keeps it, another does not.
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

/** The text of `$'…'`. Shells differ in the other escapes, and cut the text at a NUL. */
function escapedText(source: string): Piece {
  const escapes = source.match(/\\./gs) ?? [];
  if (!escapes.every((escape) => ESCAPES.has(escape))) return { text: source, shape: '$' };
  return quoted(source.replace(/\\./gs, (escape) => ESCAPES.get(escape) ?? escape));
}

function quoted(text: string): Piece {
  return { text, shape: text.replace(/[^-]/g, 'x') };
}
