import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

// For a home folder in which programs are running: their locks and temporary files come and go.

/** All files below the folder, without entering the folders that are left out. */
export function filesIn(folder: string, isLeftOut: (folder: string) => boolean): string[] {
  const entries = unlessGone(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isFile()) return [path];
    return entry.isDirectory() && !isLeftOut(path) ? filesIn(path, isLeftOut) : [];
  });
}

/** One character for each byte. */
export const contentOf = (file: string) => unlessGone(() => readFileSync(file, 'latin1')) ?? '';

function unlessGone<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
    throw error;
  }
}
