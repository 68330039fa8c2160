/** A range of lines in the original text, and the lines that replace it. */
interface Change {
  start: number;
  end: number;
  lines: string[];
}

/**
 * Merges a person's edit into a file that has changed in the meantime. `read` is the content that the person began
 * with, `typed` is the content after the edit, and `stored` is the file's current content. If both changed the same
 * lines, the result contains both versions, the stored one first.
 */
export function mergeTexts(read: string, typed: string, stored: string): string {
  if (stored === read || stored === typed) return typed;
  if (typed === read) return stored;
  const lines = toLines(read);
  const own = findChange(lines, toLines(typed));
  const other = findChange(lines, toLines(stored));
  const [first, second] = own.end <= other.start && own.start < other.end ? [own, other] : [other, own];
  if (first.end <= second.start) {
    const between = lines.slice(first.end, second.start);
    return [
      ...lines.slice(0, first.start),
      ...first.lines,
      ...between,
      ...second.lines,
      ...lines.slice(second.end),
    ].join('\n');
  }
  const start = Math.min(own.start, other.start);
  const end = Math.max(own.end, other.end);
  const version = (change: Change) => [
    ...lines.slice(start, change.start),
    ...change.lines,
    ...lines.slice(change.end, end),
  ];
  return [...lines.slice(0, start), ...version(other), ...version(own), ...lines.slice(end)].join('\n');
}

function toLines(text: string): string[] {
  return text === '' ? [] : text.split(/\r?\n/);
}

/** Returns a single change, which spans from the first to the last line that differs. */
function findChange(before: string[], after: string[]): Change {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let same = 0;
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++;
  return { start, end: before.length - same, lines: after.slice(start, after.length - same) };
}
