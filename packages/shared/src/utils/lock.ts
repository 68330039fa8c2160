import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { hasCode } from '@zorva-agent/core/utils';

/** No operation holds a lock nearly this long, so an older lock was left behind by a crash. */
const ABANDONED_AFTER_MS = 5000;
const RETRY_AFTER_MS = 10;

/** Runs the operation while no other instance of the application holds the same lock file. */
export async function whileLocked<Result>(lockFile: string, operation: () => Promise<Result>): Promise<Result> {
  const owner = randomUUID();
  while (!takeLock(lockFile, owner)) {
    const takenAt = statSync(lockFile, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    // The clock may have been set back since the lock was taken, so the difference may be negative.
    if (Math.abs(Date.now() - takenAt) > ABANDONED_AFTER_MS) rmSync(lockFile, { force: true });
    else await new Promise((resolve) => setTimeout(resolve, RETRY_AFTER_MS));
  }
  try {
    return await operation();
  } finally {
    // Removes only its own lock file. Another process may have taken the lock over, for example while the computer was
    // asleep.
    if (readOwner(lockFile) === owner) rmSync(lockFile, { force: true });
  }
}

function readOwner(lockFile: string): string | null {
  try {
    return readFileSync(lockFile, 'utf8');
  } catch {
    return null;
  }
}

function takeLock(lockFile: string, owner: string): boolean {
  try {
    writeFileSync(lockFile, owner, { flag: 'wx' });
    return true;
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return false;
    throw error;
  }
}
