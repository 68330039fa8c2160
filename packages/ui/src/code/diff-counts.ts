import { diffArrays } from 'diff';

export interface DiffChangeCounts {
  additions: number;
  deletions: number;
}

/**
 * The greatest number of changes that the comparison of two texts looks for. The time grows with the square of this
 * number. If there are more changes, the whole text counts as replaced.
 */
export const MAX_EDIT_LENGTH = 1500;

export function countFileDiffChanges(original: string, modified: string): DiffChangeCounts {
  const before = linesOf(original);
  const after = linesOf(modified);
  // Lines that exist on only one side are certainly changed. Leaving them out makes a rewritten file quick to compare.
  const parts =
    diffArrays(sharedWith(before, after), sharedWith(after, before), { maxEditLength: MAX_EDIT_LENGTH }) ?? [];
  const kept = parts.reduce((sum, { added, removed, count }) => (added || removed ? sum : sum + count), 0);
  return { additions: after.length - kept, deletions: before.length - kept };
}

/** Counts only the hunks of the first file. A text without hunks has no changes. */
export function countUnifiedDiffChanges(unifiedDiff: string): DiffChangeCounts {
  const [, ...hunks] = unifiedDiff.split(/^@@ .*$/m);
  const [body = ''] = hunks.join('').split(/^(?:diff |--- .*\n\+\+\+ )/m);
  return { additions: body.match(/^\+/gm)?.length ?? 0, deletions: body.match(/^-/gm)?.length ?? 0 };
}

/**
 * Splits a text into lines. Each line keeps its line break, so a line break that is added at the end of the text counts
 * as a change.
 */
export function linesOf(text: string): string[] {
  return text ? text.split(/(?<=\n)/) : [];
}

function sharedWith(lines: string[], others: string[]): string[] {
  const known = new Set(others);
  return lines.filter((line) => known.has(line));
}
