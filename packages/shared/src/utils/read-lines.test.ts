import { once } from 'node:events';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { readLines } from './read-lines.ts';

test.each([1, 4, 100])(
  'lines that arrive in pieces of %i bytes are joined, and end only at a line feed',
  async (size) => {
    const bytes = Buffer.from('売上\u2028報告\n\nsecond\nunfinished');
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, n) =>
      bytes.subarray(n * size, (n + 1) * size),
    );
    const stream = Readable.from(pieces, { objectMode: false });
    const lines: string[] = [];
    readLines(stream, (line) => lines.push(line));
    await once(stream, 'end');
    expect(lines).toEqual(['売上\u2028報告', '', 'second']);
  },
);
