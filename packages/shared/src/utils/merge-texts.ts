import { diffArrays } from 'diff';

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
  const own = findChanges(lines, toLines(typed));
  const others = findChanges(lines, toLines(stored));
  const startOf = (changes: Change[]) => Math.min(...changes.map(({ start }) => start));
  const endOf = (changes: Change[]) => Math.max(...changes.map(({ end }) => end));
  const groups: Change[][] = []; // Changes that overlap are in one group.
  for (const change of [...others, ...own].toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    const last = groups.at(-1);
    if (last && change.start < endOf(last)) last.push(change);
    else groups.push([change]);
  }
  const merged = groups.map((group) => {
    const [start, end] = [startOf(group), endOf(group)];
    const versions = [others, own]
      .map((side) => side.filter((change) => group.includes(change)))
      .filter((side) => side.length > 0);
    return { start, end, lines: versions.flatMap((side) => applyChanges(side, lines, start, end)) };
  });
  return applyChanges(merged, lines, 0, lines.length).join('\n');
}

function toLines(text: string): string[] {
  return text === '' ? [] : text.split(/\r?\n/);
}

/** Returns the lines from `start` to `end` after the changes. The changes must be in order, and must not overlap. */
function applyChanges(changes: Change[], lines: string[], start: number, end: number): string[] {
  const changed: string[] = [];
  let at = start;
  for (const change of changes) {
    changed.push(...lines.slice(at, change.start), ...change.lines);
    at = change.end;
  }
  return [...changed, ...lines.slice(at, end)];
}

/** Returns the places that have changed. If there are very many, the whole text counts as one place. */
function findChanges(before: string[], after: string[]): Change[] {
  const parts = diffArrays(before, after, { maxEditLength: 1000 });
  if (!parts) return [{ start: 0, end: before.length, lines: after }];
  const changes: Change[] = [];
  let at = 0;
  let change: Change | undefined;
  for (const { added, removed, count, value } of parts) {
    const isKept = !added && !removed;
    if (!isKept && !change) changes.push((change = { start: at, end: at, lines: [] }));
    if (!added) at += count;
    if (isKept) change = undefined;
    else if (change && added) change.lines.push(...value);
    else if (change) change.end = at;
  }
  return changes;
}
