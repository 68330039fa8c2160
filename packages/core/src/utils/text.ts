export function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/**
 * Returns the form in which a searched text and the texts to search are compared. It ignores upper case, and the ways in
 * which a letter can be stored: in names of files, macOS stores "が" as two characters.
 */
export function toSearchForm(text: string): string {
  return text.normalize('NFKC').toLowerCase();
}

/**
 * Whether the answer of a service is a web page. Gateways send one for an error, and web servers for a wrong address. Do
 * not show its text to the user.
 */
export function isWebPage(answer: string): boolean {
  return answer.trimStart().startsWith('<');
}

/**
 * Removes the line numbers from a text such as "1\tfirst\n2\tsecond". Returns undefined if a line has no number, or if
 * the numbers are not consecutive.
 */
export function readNumberedLines(text: string): { content: string; startLine: number; numLines: number } | undefined {
  const startLine = Number(/^ *(\d+)\t/.exec(text)?.[1]);
  if (Number.isNaN(startLine)) return undefined;
  const lines = text.replace(/(?<!\n)\n+$/, '').split('\n');
  // An empty last line is written as "12\t", but the white space at the end of a text is often removed. So "12" without
  // a tab is accepted too.
  const numbers = lines.map((line, index) => new RegExp(`^ *${startLine + index}(?:\\t|$)`).exec(line)?.[0]);
  if (numbers.includes(undefined)) return undefined;
  const content = lines.map((line, index) => line.slice(numbers[index]?.length)).join('\n');
  return { content, startLine, numLines: lines.length };
}
