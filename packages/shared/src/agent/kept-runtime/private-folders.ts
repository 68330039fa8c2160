import { lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLogger, isProcessRunning } from '../../utils/index.ts';

const log = createLogger('agent');

// What a runtime writes and nobody is to keep. A folder's name says which process it belongs to.

const NAME = /^tolvan-runtime-(\d+)-/;

export function makePrivateFolder(): string {
  return mkdtempSync(join(tmpdir(), `tolvan-runtime-${process.pid}-`));
}

export function removePrivate(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true, maxRetries: 2 });
  } catch (error) {
    log.debug(`Cannot remove ${path}:`, error); // Windows keeps what a process has open.
  }
}

/** Those of an application that was killed. */
export function removeAbandonedRuntimeFolders(): void {
  for (const name of readdirSync(tmpdir())) {
    const pid = Number(NAME.exec(name)?.[1]);
    if (!pid || isProcessRunning(pid)) continue;
    const folder = join(tmpdir(), name);
    const isOurs = !process.getuid || lstatSync(folder, { throwIfNoEntry: false })?.uid === process.getuid();
    if (isOurs) removePrivate(folder);
  }
}
