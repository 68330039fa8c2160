import { createHash } from 'node:crypto';

/** Eight characters that differ from one text to the next, for names of files, servers and the like. */
export function shortHash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 8);
}
