import { rm } from 'node:fs/promises';
import { endProcessesWith } from './processes.ts';

/**
 * For tests: removes a folder, and ends what has it for its home. A runtime or a browser that was told to end still writes
 * for a moment. `rmSync` would fail on that however often it tried, for it lists a folder only once.
 */
export async function removeTestFolder(folder: string): Promise<void> {
  endProcessesWith(`HOME=${folder}`);
  await rm(folder, { recursive: true, force: true, maxRetries: 20 });
}
