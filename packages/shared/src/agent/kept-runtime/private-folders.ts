import { lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLogger, isProcessRunning } from '../../utils/index.ts';

const log = createLogger('agent');

// Temporary folders for runtimes whose files must not be kept. The name contains the id of the application's process,
// so that the folders of a killed application can be found.

const NAME = /^tolvan-runtime-(\d+)-/;

export function makePrivateFolder(): string {
  return mkdtempSync(join(tmpdir(), `tolvan-runtime-${process.pid}-`));
}

export function removePrivate(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true, maxRetries: 2 });
  } catch (error) {
    log.debug(`Cannot remove ${path}:`, error); // Windows does not delete open files
  }
}

/** Removes the folders of applications that were killed. */
export function removeAbandonedRuntimeFolders(): void {
  for (const name of readdirSync(tmpdir())) {
    const pid = Number(NAME.exec(name)?.[1]);
    if (!pid || isProcessRunning(pid)) continue;
    const folder = join(tmpdir(), name);
    const isOurs = !process.getuid || lstatSync(folder, { throwIfNoEntry: false })?.uid === process.getuid();
    if (isOurs) removePrivate(folder);
  }
}
