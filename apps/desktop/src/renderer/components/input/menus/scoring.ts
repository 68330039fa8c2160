import { toSearchForm } from '@zorva-agent/core/utils';

/** The score of a text that begins with the searched text. */
export const BEST_SCORE = 3;

/**
 * Returns the best score for a match at the start of the text, 2 at the start of a later word, 1 elsewhere, and 0
 * without a match. `segment` must be in search form.
 */
function segmentScore(text: string, segment: string): number {
  const searched = toSearchForm(text);
  if (searched.startsWith(segment)) return BEST_SCORE;
  if ([...searched.matchAll(/[\s_-]/g)].some(({ index }) => searched.startsWith(segment, index + 1))) return 2;
  return searched.includes(segment) ? 1 : 0;
}

export function bestScore(texts: readonly string[], segment: string): number {
  return Math.max(...texts.map((text) => segmentScore(text, segment)));
}

/** Returns the items that have a score, the best first. Items with the same score are sorted by their labels. */
export function rank<Item extends { label: string }>(
  items: readonly Item[],
  scoreOf: (item: Item) => number | null,
): Item[] {
  return items
    .flatMap((item) => {
      const score = scoreOf(item);
      return score === null ? [] : [{ item, score }];
    })
    .toSorted((a, b) => b.score - a.score || a.item.label.localeCompare(b.item.label))
    .map(({ item }) => item);
}

/** Whether one of the texts contains the query, in any letter case. */
export function containsQuery(query: string, ...texts: (string | undefined)[]): boolean {
  return texts.some((text) => text !== undefined && toSearchForm(text).includes(toSearchForm(query)));
}
