import type { Readable } from 'node:stream';

/** For JSON, a record a line. The readline of newer Nodes also breaks at U+2028, which JSON leaves in its texts. */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  let begun = '';
  stream.setEncoding('utf8').on('data', (text: string) => {
    const lines = text.split('\n');
    lines[0] = begun + lines[0];
    begun = lines.pop() ?? '';
    for (const line of lines) onLine(line);
  });
}
