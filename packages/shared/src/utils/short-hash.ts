import { createHash } from 'node:crypto';

/** Returns eight characters that are practically unique for each text. Used in names of files and servers. */
export function shortHash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 8);
}
