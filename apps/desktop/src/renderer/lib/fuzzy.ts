/** A search term: a text in double quotes, or a sequence of letters, digits and apostrophes. */
const TERM = /"([^"]+)"|[\p{L}\d']+/gu;

/**
 * Returns 1 if the text contains all terms of the query in their order, and otherwise 0. Ignores upper and lower case.
 */
export function fuzzyScore(text: string, query: string): 0 | 1 {
  const lower = text.toLowerCase();
  let position = 0;
  for (const [whole, term = whole] of query.toLowerCase().matchAll(TERM)) {
    const found = lower.indexOf(term, position);
    if (found < 0) return 0;
    position = found + term.length;
  }
  return position > 0 ? 1 : 0;
}
