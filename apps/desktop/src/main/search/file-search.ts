import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { toSearchForm } from '@zorva-agent/core/utils';
import type { FileSearchResult } from '../../shared/records.ts';

const MAX_RESULTS = 50;
const TIME_LIMIT_MS = 2000;

/**
 * How many folders are read at the same time. With more, all other file operations of the application would have to
 * wait.
 */
const BATCH_SIZE = 32;

/**
 * The search skips these folders and all hidden ones, because they usually contain files that no person has written.
 */
const SKIP_DIRS = new Set(['node_modules', 'dist', 'build', '__pycache__', 'vendor', 'coverage', 'out']);

/**
 * Finds the files and folders below `base` whose path contains the text. Searches the nearest folders first. When the
 * time is up, returns what it has found so far.
 */
export async function searchFiles(base: string, query: string, timeLimit = TIME_LIMIT_MS): Promise<FileSearchResult[]> {
  const wanted = toSearchForm(query);
  const results: FileSearchResult[] = [];
  const folders = [''];
  const timeUp = sleep(timeLimit, null, { ref: false });

  while (folders.length > 0 && results.length < MAX_RESULTS) {
    const batch = folders.splice(0, BATCH_SIZE).map((folder) => listFolder(base, folder));
    // The race also ends if the time is up, because a network drive may never answer.
    const listings = await Promise.race([timeUp, Promise.all(batch)]);
    if (!listings) break;
    for (const entry of listings.flat()) {
      if (entry.type === 'directory') folders.push(`${entry.relativePath}/`);
      if (toSearchForm(entry.relativePath).includes(wanted)) results.push(entry);
    }
  }
  return results
    .slice(0, MAX_RESULTS)
    .toSorted((a, b) => (a.type === b.type ? a.name.length - b.name.length : a.type === 'directory' ? -1 : 1));
}

async function listFolder(base: string, folder: string): Promise<FileSearchResult[]> {
  // A folder that cannot be read counts as empty.
  const entries = await readdir(join(base, folder), { withFileTypes: true }).catch(() => []);
  return entries
    .filter(({ name }) => !name.startsWith('.') && !SKIP_DIRS.has(name))
    .map((entry) => ({
      name: entry.name,
      path: join(base, folder, entry.name),
      relativePath: folder + entry.name,
      type: entry.isDirectory() ? 'directory' : 'file',
    }));
}
