import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { atomicWriteFile } from '@zorva-agent/shared/utils';

// Small files by which the system knows this application, in folders where other programs have theirs.

/** Null when there is no such file. */
export async function readOwnFile(file: string): Promise<string | null> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null;
    throw error;
  }
}

export async function writeOwnFile(file: string, text: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await atomicWriteFile(file, text);
}
