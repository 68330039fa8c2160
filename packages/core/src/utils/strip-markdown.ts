/**
 * The greatest length of a text for one line. A longer text is cut before the patterns are applied, because some
 * patterns take quadratic time.
 */
const LINE_LENGTH = 200;

/** Matches the parts in which "*", "_" and "[" are ordinary characters: code, and characters after a backslash. */
const LITERAL = /```\w*\n?([\s\S]*?)```|`([^`]+)`|\\([*_[])/g;

const REPLACEMENTS: [RegExp, string][] = [
  [/^#{1,6}\s+/gm, ''],
  [/\*\*(?!\s)([^*]+)(?<!\s)\*\*/g, '$1'],
  [/\*(?!\s)([^*]+)(?<!\s)\*/g, '$1'],
  // An underscore inside a word belongs to a name, such as "user_name".
  [/(?<![\p{L}\p{N}])__(?!\s)([^_]+)(?<!\s)__(?![\p{L}\p{N}])/gu, '$1'],
  [/(?<![\p{L}\p{N}])_(?!\s)([^_]+)(?<!\s)_(?![\p{L}\p{N}])/gu, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/^>\s+/gm, ''],
  [/^-{3,}$/gm, ''],
  [/\s+/g, ' '],
];

/** The beginning of a range of characters that no text uses. */
const UNUSED = 0xe000;

/** Cuts a text to the length that one line can show. */
export function cutToLine(text: string): string {
  return text.slice(0, LINE_LENGTH);
}

/** The beginning of a Markdown text, as one plain line. */
export function stripMarkdown(markdown: string): string {
  const text = cutToLine(markdown).replace(LITERAL, (_, block?: string, code?: string, escaped?: string) =>
    hideMarks(block ?? code ?? escaped ?? ''),
  );
  return showMarks(REPLACEMENTS.reduce((rest, [pattern, plain]) => rest.replace(pattern, plain), text)).trim();
}

/** Replaces "*", "_" and "[" by characters that none of the patterns matches. `showMarks` restores them. */
function hideMarks(literal: string): string {
  return literal.replace(/[*_[]/g, (mark) => String.fromCharCode(UNUSED + mark.charCodeAt(0)));
}

function showMarks(text: string): string {
  return text.replace(/[\uE000-\uE07F]/g, (hidden) => String.fromCharCode(hidden.charCodeAt(0) - UNUSED));
}
