import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';

const endings: (() => unknown)[] = [];

/**
 * Registers a function that closes something that a benchmark has opened. The function runs when the benchmark has
 * finished, has failed or was interrupted.
 */
export function atEnd(end: () => unknown): void {
  endings.push(end);
}

/** Runs the registered functions, the latest first. */
export async function endAll(): Promise<void> {
  const end = endings.pop();
  if (!end) return;
  try {
    await end();
  } finally {
    await endAll();
  }
}

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-bench-'));
  atEnd(() => removeTestFolder(folder));
  return folder;
}
