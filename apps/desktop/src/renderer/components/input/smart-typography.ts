export interface SmartTypographyResult {
  text: string;
  cursor: number;
  replaced: boolean;
}

/** Longer patterns come first, because some of them end with a shorter one. */
const REPLACEMENTS = [
  ['<=>', '⇔'],
  ['<->', '↔'],
  ['...', '…'],
  ['->', '→'],
  ['<-', '←'],
  ['=>', '⇒'],
  ['--', '–'],
  ['!=', '≠'],
] as const;

/**
 * Replaces signs such as "<->" by a character such as "↔" when the user types a space after them. Ignores signs inside
 * code.
 */
export function applySmartTypography(text: string, cursor: number): SmartTypographyResult {
  const before = text.slice(0, cursor);
  const row = REPLACEMENTS.find(([pattern]) => before.endsWith(`${pattern} `));
  if (!row || isInsideCode(before)) return { text, cursor, replaced: false };
  const [pattern, replacement] = row;
  const head = `${before.slice(0, -pattern.length - 1)}${replacement} `;
  return { text: head + text.slice(cursor), cursor: head.length, replaced: true };
}

function isInsideCode(before: string): boolean {
  const betweenFences = before.split('```');
  return betweenFences.length % 2 === 0 || betweenFences.join('').split('`').length % 2 === 0;
}
