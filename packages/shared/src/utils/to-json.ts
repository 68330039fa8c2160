/**
 * Writes JSON for other programs. A text that was cut inside an emoji ends in half a character, and many programs
 * refuse JSON that contains one. This replaces it with a replacement character.
 */
export function toJson(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) => (typeof part === 'string' ? part.toWellFormed() : part));
}
