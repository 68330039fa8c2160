import type { Readable } from 'node:stream';

/**
 * Reads a stream with one JSON record on each line. Does not use `readline`, because newer versions of Node also end a
 * line at the character U+2028, which JSON texts may contain.
 */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  let begun = '';
  stream.setEncoding('utf8').on('data', (text: string) => {
    const lines = text.split('\n');
    lines[0] = begun + lines[0];
    begun = lines.pop() ?? '';
    for (const line of lines) onLine(line);
  });
}
