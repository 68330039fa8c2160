/** A part in double quotes, or a run of letters, digits and apostrophes. */
const TERM = /"([^"]+)"|[\p{L}\d']+/gu;

/** 1 when the text holds every term of the query, in their order and whatever their case; otherwise 0. */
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
