import { createRequire } from 'node:module';

// Bash syntax trees. Names and fields are the parser's; only what is read here is declared.

export interface Node {
  Pos(): { Offset(): number };
  End(): { Offset(): number };
}

interface Kinds {
  Comment: { Text: string };
  Word: WordNode;
  Lit: { Value: string };
  SglQuoted: { Dollar: boolean; Value: string };
  DblQuoted: { Dollar: boolean; Parts: Node[] };
  BinaryCmd: { X: Statement; Y: Statement };
  Subshell: { Stmts: Statement[] };
  Block: { Stmts: Statement[] };
  Redirect: Redirection;
  CallExpr: { Assigns: Assignment[]; Args: WordNode[] };
}

export interface Statement extends Node {
  /** Null for redirections alone. */
  Cmd: Node | null;
  Redirs: Redirection[];
  Background: boolean;
  Coprocess: boolean;
}

export interface Assignment extends Node {
  Name: { Value: string };
  /** Null for `NAME=`. */
  Value: WordNode | null;
}

export interface WordNode extends Node {
  Parts: Node[];
}

export interface Redirection extends Node {
  Op: number;
  /** What stands directly in front of the operator: a descriptor's number, or a variable that is to take it. */
  N: { Value: string } | null;
  Word: WordNode;
}

export interface Script {
  statements: Statement[];
  /** A node as it is written. */
  textOf: (node: Node) => string;
}

interface File extends Node {
  Stmts: Statement[];
}

interface Syntax {
  NewParser(...options: unknown[]): { Parse(source: string, name: string): File };
  KeepComments(keep: boolean): unknown;
  Variant(language: unknown): unknown;
  LangBash: unknown;
  NodeType(node: Node): string;
  Walk(node: Node, visit: (node: Node | null) => boolean): void;
}

/** Fails with the parser's own words for what is no bash. */
export function parse(source: string): Script {
  const file = parseFile(source);
  const bytes = Buffer.from(source);
  if (source.includes('#') && findIn(file, (node) => is(node, 'Comment') && !isComment(node, bytes))) {
    throw new Error('# is no comment here: put it in quotes, or begin a line with it');
  }
  return {
    statements: file.Stmts,
    textOf: (node) => bytes.toString('utf8', node.Pos().Offset(), node.End().Offset()),
  };
}

/**
 * The parser sees comments where the shell sees none, and thus no command behind them: in `ls ""#; rm f`, and in the line
 * below a comment that ends in a backslash.
 */
function isComment(comment: Node & Kinds['Comment'], source: Buffer): boolean {
  let start = comment.Pos().Offset();
  while (source.toString('latin1', start - 2, start) === '\\\n') start -= 2;
  const before = source.toString('latin1', start - 1, start);
  return /^[ \t\n;&|()<>]?$/.test(before) && !comment.Text.endsWith('\n');
}

function parseFile(source: string): File {
  const { NewParser, KeepComments, Variant, LangBash } = syntax();
  try {
    return NewParser(KeepComments(true), Variant(LangBash)).Parse(source, '');
  } catch (error) {
    throw isParserError(error) ? new Error(error.Error(), { cause: error }) : error;
  }
}

function isParserError(error: unknown): error is { Error(): string } {
  return typeof error === 'object' && error !== null && 'Error' in error && typeof error.Error === 'function';
}

export function kindOf(node: Node): string {
  return syntax().NodeType(node);
}

export function is<K extends keyof Kinds>(node: Node, kind: K): node is Node & Kinds[K] {
  return kindOf(node) === kind;
}

/** The first answer that the function has for the node or, at any depth, for one inside it. */
export function findIn<T>(node: Node, answer: (inner: Node) => T | undefined | false): T | undefined {
  let found: T | undefined | false;
  syntax().Walk(node, (inner) => {
    if (inner && !found) found = answer(inner);
    return !found;
  });
  return found || undefined;
}

let loaded: Syntax | undefined;

// Loading takes a tenth of a second: the first command that is judged pays for it, not the start.
function syntax(): Syntax {
  if (!loaded) {
    const parser: { syntax: Syntax } = createRequire(import.meta.url)('mvdan-sh');
    loaded = parser.syntax;
  }
  return loaded;
}
