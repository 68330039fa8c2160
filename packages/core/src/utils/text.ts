export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** Lines in a row, without the numbers in front of them. Undefined for any other text. */
export function readNumberedLines(text: string): { content: string; startLine: number; numLines: number } | undefined {
  const startLine = Number(/^ *(\d+)\t/.exec(text)?.[1]);
  if (Number.isNaN(startLine)) return undefined;
  const lines = text.replace(/(?<!\n)\n+$/, '').split('\n');
  // The last line of a file may be empty, and then lose its tab with the result's trailing blanks.
  const numbers = lines.map((line, index) => new RegExp(`^ *${startLine + index}(?:\\t|$)`).exec(line)?.[0]);
  if (numbers.includes(undefined)) return undefined;
  const content = lines.map((line, index) => line.slice(numbers[index]?.length)).join('\n');
  return { content, startLine, numLines: lines.length };
}
