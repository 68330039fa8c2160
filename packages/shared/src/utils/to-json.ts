/**
 * JSON for other programs. A text that was cut in the middle of an emoji ends in half a character, and many programs
 * refuse all of the JSON that has one. They get a replacement character in its place.
 */
export function toJson(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) => (typeof part === 'string' ? part.toWellFormed() : part));
}
