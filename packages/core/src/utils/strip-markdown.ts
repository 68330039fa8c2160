/**
 * The greatest length of a text for one line. A longer text is cut before the patterns are applied, because some
 * patterns take quadratic time.
 */
const LINE_LENGTH = 200;

const REPLACEMENTS: [RegExp, string][] = [
  [/```\w*\n?([\s\S]*?)```/g, '$1'],
  [/`([^`]+)`/g, '$1'],
  [/^#{1,6}\s+/gm, ''],
  [/\*\*([^*]+)\*\*/g, '$1'],
  [/\*([^*]+)\*/g, '$1'],
  [/__([^_]+)__/g, '$1'],
  [/_([^_]+)_/g, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/^>\s+/gm, ''],
  [/^-{3,}$/gm, ''],
  [/\s+/g, ' '],
];

/** Cuts a text to the length that one line can show. */
export function cutToLine(text: string): string {
  return text.slice(0, LINE_LENGTH);
}

/** The beginning of a Markdown text, as one plain line. */
export function stripMarkdown(markdown: string): string {
  return REPLACEMENTS.reduce((text, [pattern, plain]) => text.replace(pattern, plain), cutToLine(markdown)).trim();
}
