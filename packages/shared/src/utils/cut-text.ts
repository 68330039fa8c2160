/** The beginning of a text. Half a character at its end would make a provider refuse the whole request. */
export function cutText(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '');
}
