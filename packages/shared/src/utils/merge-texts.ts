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

/** Texts that would need more comparisons than this count as changed in one place. */
const MOST_COMPARISONS = 1_000_000;

function findChanges(before: string[], after: string[]): Change[] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let same = 0;
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++;
  const [end, afterEnd] = [before.length - same, after.length - same];
  if ((end - start) * (afterEnd - start) > MOST_COMPARISONS)
    return [{ start, end, lines: after.slice(start, afterEnd) }];

  const countCommon = compareEnds(before.slice(start, end), after.slice(start, afterEnd));
  const changes: Change[] = [];
  let change: Change | undefined;
  for (let old = start, now = start; old < end || now < afterEnd;) {
    if (old < end && now < afterEnd && before[old] === after[now]) {
      change = undefined;
      old++;
      now++;
      continue;
    }
    if (!change) changes.push((change = { start: old, end: old, lines: [] }));
    const isAdded =
      old === end || countCommon(old - start, now + 1 - start) >= countCommon(old + 1 - start, now - start);
    if (now < afterEnd && isAdded) {
      change.lines.push(...after.slice(now, now + 1));
      now++;
    } else {
      old++;
      change.end = old;
    }
  }
  return changes;
}

/**
 * Returns a function that counts the lines that both texts have in common, in the same order. It counts from the given
 * line of each text to the end.
 */
function compareEnds(before: string[], after: string[]): (old: number, now: number) => number {
  const width = after.length + 1;
  const counts = new Uint32Array((before.length + 1) * width);
  const count = (old: number, now: number) => counts[old * width + now] ?? 0;
  for (let old = before.length - 1; old >= 0; old--) {
    for (let now = after.length - 1; now >= 0; now--) {
      counts[old * width + now] =
        before[old] === after[now] ? count(old + 1, now + 1) + 1 : Math.max(count(old + 1, now), count(old, now + 1));
    }
  }
  return count;
}
