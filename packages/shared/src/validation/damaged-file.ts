import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';

/**
 * Throws if the existing file is damaged. Call this before writing a file for which loading returns built-in content if
 * the file is damaged. Saving that content would overwrite the user's.
 */
export function refuseDamagedFile(folder: string, name: string, read: (file: string) => unknown): void {
  const file = join(folder, name);
  try {
    if (existsSync(file)) read(file);
  } catch (error) {
    throw new Error(`${name} が壊れています。先に修正してください: ${reasonOf(error)}`, { cause: error });
  }
}
