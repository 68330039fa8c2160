/**
 * Writes JSON for other programs. A text that was cut in the middle of an emoji contains half a character, and many
 * programs refuse such JSON. So this replaces each half character with a replacement character.
 */
export function toJson(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) => (typeof part === 'string' ? part.toWellFormed() : part));
}
