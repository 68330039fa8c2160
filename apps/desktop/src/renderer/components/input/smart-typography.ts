export interface SmartTypographyResult {
  text: string;
  cursor: number;
  replaced: boolean;
}

/** A longer pattern stands before the shorter one that it ends with. */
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

/** Turns the signs before the blank at the caret into their typographic character, outside code. */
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
