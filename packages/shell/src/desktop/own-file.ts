import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { atomicWriteFile } from '@zorva-agent/shared/utils';

// Reads and writes small files that tell the system about this application, such as .desktop files.

/** Returns null if the file does not exist. */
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
