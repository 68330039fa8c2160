/** The score of a text that begins with what is looked for. */
export const BEST_SCORE = 3;

/** The best at the start of the text, 2 at the start of a later word, 1 elsewhere, 0 for none. `segment` is in lower case. */
function segmentScore(text: string, segment: string): number {
  const lower = text.toLowerCase();
  if (lower.startsWith(segment)) return BEST_SCORE;
  if ([...lower.matchAll(/[\s_-]/g)].some(({ index }) => lower.startsWith(segment, index + 1))) return 2;
  return lower.includes(segment) ? 1 : 0;
}

export function bestScore(texts: readonly string[], segment: string): number {
  return Math.max(...texts.map((text) => segmentScore(text, segment)));
}

/** The items that have a score, the best first, and equal ones by their labels. */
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
  return texts.some((text) => text?.toLowerCase().includes(query.toLowerCase()));
}
