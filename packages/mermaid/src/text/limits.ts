/** The layout of a large diagram takes very long, so diagrams above these limits are refused. */
const LIMITS = {
  characters: 50_000,
  boxes: 300,
  links: 300,
  'places where a link crosses the border of a group': 600,
};

export function checkLimit(what: keyof typeof LIMITS, count: number): void {
  if (count <= LIMITS[what]) return;
  throw new Error(`The diagram is too large: it has more than ${LIMITS[what]} ${what}. Split it into several.`);
}

export function checkSize(boxes: number, links: number): void {
  if (boxes === 0) throw new Error('The diagram has nothing to draw');
  checkLimit('boxes', boxes);
  checkLimit('links', links);
}
