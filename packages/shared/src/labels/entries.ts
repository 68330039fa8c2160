import { extractLabelId, formatLabelEntry } from './values.ts';

// Functions that change a session's list of label entries. A label may occur several times, each time with another
// value.

export function hasLabel(entries: readonly string[], labelId: string): boolean {
  return entries.some((entry) => extractLabelId(entry) === labelId);
}

/**
 * Takes the label entries of one or more sessions. If all sessions have the label, removes it from all of them.
 * Otherwise adds it to the sessions that lack it.
 */
export function toggleLabel(entryLists: readonly string[][], labelId: string): string[][] {
  return entryLists.every((entries) => hasLabel(entries, labelId))
    ? entryLists.map((entries) => entries.filter((entry) => extractLabelId(entry) !== labelId))
    : entryLists.map((entries) => (hasLabel(entries, labelId) ? entries : [...entries, labelId]));
}

/** Replaces the value of the entry at this position. Removes the value if none is given. */
export function setLabelValueAt(entries: readonly string[], position: number, value?: string): string[] {
  return entries.map((entry, index) => (index === position ? formatLabelEntry(extractLabelId(entry), value) : entry));
}

export function removeLabelAt(entries: readonly string[], position: number): string[] {
  return entries.filter((_, index) => index !== position);
}
