export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/**
 * Removes consecutive line numbers from the start of the lines. Returns undefined if the lines have no such numbers.
 */
export function readNumberedLines(text: string): { content: string; startLine: number; numLines: number } | undefined {
  const startLine = Number(/^ *(\d+)\t/.exec(text)?.[1]);
  if (Number.isNaN(startLine)) return undefined;
  const lines = text.replace(/(?<!\n)\n+$/, '').split('\n');
  // An empty last line loses its tab if the white space at the end of the text was removed. So a number without a tab
  // is accepted too.
  const numbers = lines.map((line, index) => new RegExp(`^ *${startLine + index}(?:\\t|$)`).exec(line)?.[0]);
  if (numbers.includes(undefined)) return undefined;
  const content = lines.map((line, index) => line.slice(numbers[index]?.length)).join('\n');
  return { content, startLine, numLines: lines.length };
}
