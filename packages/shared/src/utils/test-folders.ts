import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { endProcessesWith } from './processes.ts';

// For tests. The contents of a test's folder may change at any time, because programs that the test has started create
// and delete locks and temporary files there.

/**
 * Removes a folder, and kills the processes that use it as their home folder. Tries several times, because a runtime or
 * a browser may write another file while the folder is being removed.
 */
export async function removeTestFolder(folder: string): Promise<void> {
  endProcessesWith(`HOME=${folder}`);
  await rm(folder, { recursive: true, force: true, maxRetries: 20 });
}

/** Writes a file, and creates its parent folders. Writes an object as JSON. Returns the path. */
export function writeFile(path: string, content: string | Uint8Array | object = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' || content instanceof Uint8Array ? content : JSON.stringify(content));
  return path;
}

/** Returns all files below the folder, except those in folders for which `isLeftOut` returns true. */
export function filesIn(folder: string, isLeftOut = (_folder: string) => false): string[] {
  const entries = unlessGone(() => readdirSync(folder, { withFileTypes: true })) ?? [];
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isFile()) return [path];
    return entry.isDirectory() && !isLeftOut(path) ? filesIn(path, isLeftOut) : [];
  });
}

export const bytesOf = (file: string) => unlessGone(() => readFileSync(file)) ?? Buffer.alloc(0);

function unlessGone<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
