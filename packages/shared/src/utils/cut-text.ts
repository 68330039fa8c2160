/**
 * Returns the beginning of a text. Never ends in half a character, because a provider would refuse the whole request.
 */
export function cutText(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '');
}
