import { extractLabelId, formatLabelEntry } from './values.ts';

// Changes to a session's list of label entries. A label may stand in it several times, each time with another value.

export function hasLabel(entries: readonly string[], labelId: string): boolean {
  return entries.some((entry) => extractLabelId(entry) === labelId);
}

/** For the lists of one or more sessions: when all have the label, all lose it; otherwise those that lack it get it. */
export function toggleLabel(entryLists: readonly string[][], labelId: string): string[][] {
  return entryLists.every((entries) => hasLabel(entries, labelId))
    ? entryLists.map((entries) => entries.filter((entry) => extractLabelId(entry) !== labelId))
    : entryLists.map((entries) => (hasLabel(entries, labelId) ? entries : [...entries, labelId]));
}

/** Without a value, the bare label stays. */
export function setLabelValueAt(entries: readonly string[], position: number, value?: string): string[] {
  return entries.map((entry, index) => (index === position ? formatLabelEntry(extractLabelId(entry), value) : entry));
}

export function removeLabelAt(entries: readonly string[], position: number): string[] {
  return entries.filter((_, index) => index !== position);
}
