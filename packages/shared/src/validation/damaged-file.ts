import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';

/** Before a file is written whose readers get built-in content when it is damaged: that must not take its place. */
export function refuseDamagedFile(folder: string, name: string, read: (file: string) => unknown): void {
  const file = join(folder, name);
  try {
    if (existsSync(file)) read(file);
  } catch (error) {
    throw new Error(`${name} が壊れています。先に修正してください: ${reasonOf(error)}`, { cause: error });
  }
}
