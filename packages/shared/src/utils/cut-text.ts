/**
 * Returns the beginning of a text. Never splits a character that consists of two UTF-16 units, such as an emoji,
 * because a provider refuses a request that contains half of one.
 */
export function cutText(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '');
}
