import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { endProcessesWith } from './processes.ts';

// For tests, and folders in which programs are running: their locks and temporary files come and go.

/**
 * Removes a folder, and ends what has it for its home. A runtime or a browser that was told to end still writes
 * for a moment. `rmSync` would fail on that however often it tried, for it lists a folder only once.
 */
export async function removeTestFolder(folder: string): Promise<void> {
  endProcessesWith(`HOME=${folder}`);
  await rm(folder, { recursive: true, force: true, maxRetries: 20 });
}

/** With the folders around it. A record is written as JSON. */
export function writeFile(path: string, content: string | Uint8Array | object = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' || content instanceof Uint8Array ? content : JSON.stringify(content));
  return path;
}

/** All files below the folder, without entering the folders that are left out. */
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
