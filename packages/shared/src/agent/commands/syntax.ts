import { createRequire } from 'node:module';

/** "bash" also stands for zsh and sh. */
export type Shell = 'bash' | 'powershell';

// Types for the syntax trees of the bash parser. They contain only the fields that are used here.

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
  CmdSubst: { Stmts: Statement[] };
  BinaryCmd: { Op: number; X: Statement; Y: Statement };
  Subshell: { Stmts: Statement[] };
  Block: { Stmts: Statement[] };
  Redirect: Redirection;
  CallExpr: { Assigns: Assignment[]; Args: WordNode[] };
}

export interface Statement extends Node {
  /** Null if the statement contains only redirections. */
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
  /** The text directly before the operator, such as `2` in `2>file` or `{name}` in `{name}>file`. */
  N: { Value: string } | null;
  Word: WordNode;
  /** The text of a here-document. */
  Hdoc: WordNode | null;
}

export interface Script {
  statements: Statement[];
  /** Returns the source text of a node. */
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

/** Parses a bash script. Throws the parser's error if it is invalid. */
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
 * Checks whether the text is also a comment for the shell. In `ls ""#; rm f`, only the parser sees a comment, and the
 * shell runs `rm f`. The parser also misses the line after a comment that ends with a backslash.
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

/** Calls the function for the node and every node inside it, and returns the first result. */
export function findIn<T>(node: Node, answer: (inner: Node) => T | undefined | false): T | undefined {
  let found: T | undefined | false;
  syntax().Walk(node, (inner) => {
    if (inner && !found) found = answer(inner);
    return !found;
  });
  return found || undefined;
}

let loaded: Syntax | undefined;

// Loaded with the first command and not when the application starts, because loading takes a tenth of a second.
function syntax(): Syntax {
  if (!loaded) {
    const parser: { syntax: Syntax } = createRequire(import.meta.url)('mvdan-sh');
    loaded = parser.syntax;
  }
  return loaded;
}
