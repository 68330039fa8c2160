import type { Root } from 'mdast';
import type { Construct, Extension, TokenizeContext } from 'micromark-util-types';
import { visit } from 'unist-util-visit';

// The parser blocks the page, and can take very long for a text with thousands of tables, nested lists or formatting
// characters such as `*`. Texts that people read stay far below these limits.

const MAX_LENGTH = 200_000;
const MAX_LINES = 4000;
const MAX_TABLES = 100;
const MAX_TABLE_CELLS = 10_000;
const MAX_MARKS_IN_PARAGRAPH = 400;
export const MAX_PARSING_MS = 1500;
/** The line under a table's header, such as "|---|---|". */
const TABLE_RULE = /^(?=.*-)(?=.*\|)[-|:> \t]+$/gm;
const DEEP_NESTING = /^(?:[ \t]*(?:>|[-*+][ \t]|\d{1,9}[.)][ \t]|\[\^[^\]\s]{1,999}\]:)){30}/m;

/** Splits a text into the part that can be formatted and the lines after it, which are shown as plain text. */
export function splitAtLimits(text: string): [formatted: string, plain: string] {
  const head = text.slice(0, MAX_LENGTH);
  const limit = Math.min(
    head.length,
    DEEP_NESTING.exec(head)?.index ?? Infinity,
    afterCount(head, '\n', MAX_LINES),
    afterCount(head, '|', MAX_TABLE_CELLS),
    // If the text has more than `MAX_TABLES` tables, cuts it before the first table that is too many. `index` is the
    // start of the line below the table's header. Two characters earlier is the header line itself, so the header is
    // cut off too.
    ([...head.matchAll(TABLE_RULE)][MAX_TABLES]?.index ?? Infinity) - 2,
  );
  const end = limit === text.length ? limit : text.lastIndexOf('\n', limit) + 1;
  return [text.slice(0, end), text.slice(end)];
}

/**
 * Limits the parser. If a paragraph contains too many marks such as "*", the last ones become plain text. After the
 * deadline, the parser throws an error.
 */
export function boundedSyntax(deadline: number): Extension {
  const checkTime = () => {
    if (performance.now() > deadline) throw new Error('The text takes too long to parse');
  };
  // The number of formatting characters in each paragraph, heading or cell. Each of these has its own context.
  const marks = new WeakMap<TokenizeContext, number>();

  const mark: Construct = {
    tokenize(effects, ok, nok) {
      return (code) => {
        checkTime();
        const count = (marks.get(this) ?? 0) + 1;
        marks.set(this, count);
        if (count <= MAX_MARKS_IN_PARAGRAPH) return nok(code);
        effects.enter('data');
        effects.consume(code);
        effects.exit('data');
        return ok;
      };
    },
  };
  const block: Construct = {
    tokenize(_effects, _ok, nok) {
      checkTime();
      return nok;
    },
  };
  const atEach = (characters: string, construct: Construct) =>
    Object.fromEntries(Array.from(characters, (character) => [character.charCodeAt(0), construct]));
  // Handles only the first backtick of "```". If a later one became plain text, the others could start a piece of code.
  const backtick: Construct = { ...mark, previous: (code) => code !== '`'.charCodeAt(0) };
  return {
    text: { ...atEach('*_~![]<&\\', mark), ...atEach('`', backtick) },
    document: { null: block },
    flow: { null: block },
  };
}

/**
 * Throws if the tables of a text have too many cells. The parser adds empty cells to short rows, so even a small text
 * can produce millions of cells.
 */
export function refuseHugeTables(tree: Root): void {
  let cells = 0;
  visit(tree, 'table', ({ children: rows }) => {
    cells += rows.length * (rows[0]?.children.length ?? 0);
  });
  if (cells > 2 * MAX_TABLE_CELLS) throw new Error('The tables are too large');
}

/**
 * Throws if the references of a text are too long in total. Each reference gets a copy of its target, so many
 * references to one long target would need a lot of memory.
 */
export function refuseHugeReferences(tree: Root): void {
  const lengths = new Map<string, number>();
  visit(tree, 'definition', ({ identifier, url, title }) => {
    if (!lengths.has(identifier)) lengths.set(identifier, url.length + (title?.length ?? 0));
  });
  let total = 0;
  visit(tree, (node) => {
    if (node.type === 'linkReference' || node.type === 'imageReference') total += lengths.get(node.identifier) ?? 0;
  });
  if (total > 5 * MAX_LENGTH) throw new Error('The references are too long');
}

function afterCount(text: string, character: string, count: number): number {
  let index = -1;
  for (let found = 0; found <= count; found++) {
    index = text.indexOf(character, index + 1);
    if (index < 0) return Infinity;
  }
  return index;
}
