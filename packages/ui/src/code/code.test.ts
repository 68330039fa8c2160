/*
 * Checks the text processing behind the code views without drawing anything: patches, terminal
 * styles, highlighting and the cutting of long texts. Several tests join the result together again
 * and compare it with the input, so a lost or doubled character fails them.
 */
import grammar from 'shiki/langs/typescript.mjs';
import colors from 'shiki/themes/github-light.mjs';
import { expect, test, vi } from 'vitest';
import { parseAnsiSegments, stripAnsi } from './ansi.ts';
import { diffTexts, parseWholePatch, toPatchText, toUnifiedPatch } from './patches.ts';
import { cutText } from './text-pieces.ts';
import { tokenize } from './tokenizer.ts';

// The number is how many files the parser must return. A 0 means that the patch is refused as a
// whole, even if some of its lines could be read.
test.each([
  ['bare lines', ' keep\n\n-old\n+new', 1],
  ['a hunk without file names', '@@ -1 +1 @@\n-old\n+new', 1],
  [
    'two files',
    'diff --git a/a b/a\nindex 1..2 100644\n--- a/a\n+++ b/a\n@@ -1 +1 @@\n-a\n+b\ndiff --git a/b b/b\n--- a/b\n+++ b/b\n@@ -1 +1 @@\n-c\n+d',
    2,
  ],
  ['names of files without a hunk header', '--- a/x.ts\n+++ b/x.ts\n keep\n-old\n+new', 1],
  ['a removed line that begins with two dashes', '@@ -1 +1 @@\n--- note\n+++ count', 1],
  ['a hunk without numbers', '@@ ... @@\n-old\n+new', 0],
  ['a context line without its leading space', 'keep\n-old\n+new', 0],
  ['more lines than announced', '@@ -1 +1 @@\n-old\n+new\n+more', 0],
  ['fewer lines than announced', '@@ -1,5 +1,5 @@\n-old\n+new', 0],
])('a patch is shown whole or not at all: %s', (_, body, files) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(parseWholePatch(toUnifiedPatch(body))).toHaveLength(files);
});

test('a parsed patch is written back unchanged', () => {
  // The announced counts must fit the lines. The second hunk has two old lines, `gone` and `last`,
  // but only `last` is new, hence `-9,2 +9,1`.
  const patch = '@@ -1,3 +1,3 @@\n keep\n-old\n+new\n same\n@@ -9,2 +9,1 @@\n-gone\n last';
  expect(parseWholePatch(patch).map(toPatchText)).toEqual([patch]);
});

test('if two texts are too different to compare, one replaces the other as a whole', () => {
  // The two texts share no line, so one becomes the other only through 2000 deletions and 2000
  // additions.
  const text = (word: string) => Array.from({ length: 2000 }, (_, line) => `${word}${line}\n`).join('');
  expect(diffTexts(text('a'), text('b'), 'x.ts')?.hunks).toMatchObject([{ additionLines: 2000, deletionLines: 2000 }]);
});

// The arguments of 38 must not be read as codes of their own: the zeros in `255;0;0` would reset
// bold, and the 31 in `38;5;31;42` would turn the text red. In `1;31;` the empty last code counts
// as 0, which resets the style.
test.each([
  ['1;31', { bold: true, fg: '#ef4444' }],
  ['1;38;2;255;0;0', { bold: true }],
  ['38;5;31;42', { bold: false, bg: '#22c55e' }],
  ['1;31;', { bold: false }],
])('the style %s', (codes, style) =>
  expect(parseAnsiSegments(`\u001B[${codes}mtext`)).toEqual([{ text: 'text', ...style }]),
);

test('control sequences are removed from terminal output', () => {
  // The plain `[1G]` has no escape sign before it and must stay, as must the tab and the line
  // break. The end is a sequence that was cut off, which must go although its final letter is
  // missing.
  const output =
    '\u001B]0;build\u0007\u001B[2K\u001B[1G\u001B[?25l\u001B[31mred\u001B[0m \u001B]8;;https://a.example\u001B\\link\u001B]8;;\u001B\\\u001B(B\u001B=\u0007\t[1G]\n\u001B[3';
  // The first three characters are the red word. The reset after it begins the second segment.
  const text = 'red link\t[1G]\n';
  expect(stripAnsi(output)).toBe(text);
  expect(parseAnsiSegments(output)).toMatchObject([{ text: 'red', fg: '#ef4444' }, { text: text.slice(3) }]);
});

test('highlighting keeps the text, and leaves lines after too many tokens uncoloured', () => {
  // The hundred long lines in the middle use up the tokens, so the first line is still coloured
  // and the last one is not.
  const code = `const a = 1;\n${`${'a+'.repeat(100)}\n`.repeat(100)}const b = 2;`;
  const lines = tokenize({ code, language: 'typescript', theme: 'github-light', grammar, colors });
  expect(lines.map((tokens) => tokens.map(({ content }) => content).join('')).join('\n')).toBe(code);
  expect(lines[0]?.[0]).toMatchObject({ content: 'const', color: expect.stringMatching(/^#/) });
  expect(lines.at(-1)).toEqual([{ content: 'const b = 2;' }]);
});

// A final line break begins one more, empty line, so 1000 breaks give 1001 lines. The 95,000
// letters fill ten rows, which makes 12 with the rows of `a` and `c`. The single `a` before the
// emoji shifts them to odd positions, so a cut at an even position would split one.
test.each([
  [
    'one piece if it is short enough to be highlighted',
    'a\n'.repeat(1000),
    Infinity,
    { lines: 1001, rows: 1001, pieces: 1 },
  ],
  ['many pieces', 'text\n'.repeat(100_000), Infinity, { lines: 100_001, rows: 100_001, pieces: 501 }],
  ['a line that is too long for a row', `a\n${'b'.repeat(95_000)}\nc`, Infinity, { lines: 3, rows: 12, pieces: 12 }],
  ['whole emoji', `a${'😀'.repeat(47_500)}`, Infinity, { lines: 1, rows: 10, pieces: 10 }],
  ['more rows than a page can hold', 'text\n'.repeat(100_000), 1000, { lines: 1000, rows: 1000, pieces: 5 }],
])('a text is cut into %s', (_, text, maxRows, { lines, rows, pieces: count }) => {
  const { pieces, lineCount, end } = cutText(text, maxRows);
  const parts = pieces.map((piece) => text.slice(piece.start, piece.end));
  // The pieces must follow each other without a gap or overlap. `end` lies before the end of the
  // text when the rows run out.
  expect(parts.join('')).toBe(text.slice(0, end));
  // Half an emoji at the edge of a piece would make that piece malformed.
  expect(parts.filter((part) => !part.isWellFormed())).toEqual([]);
  expect([lineCount, pieces.reduce((sum, piece) => sum + piece.rows, 0), pieces.length]).toEqual([lines, rows, count]);
});
