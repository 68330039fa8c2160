import type { Dirent } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { createLogger } from '../utils/index.ts';
import { asAttribute, asFact } from './outside-text.ts';

const log = createLogger('prompts');

// Matches the files in which projects keep instructions for agents. A repository often has one for each of its
// packages.
const contextFile = /^(agents|claude)\.md$/i;

const MAX_CONTEXT_FILES = 30;

/** Limits the search, because the user may choose any folder, even the home folder. */
const MAX_ENTRIES = 20_000;

/** Folders with build results or other people's code. Hidden folders are not searched either. */
const EXCLUDED_DIRECTORIES = ['node_modules', 'dist', 'build', 'coverage', 'vendor', 'out'];

/** Returns the relative paths of a project's context files, those closest to the top first. */
export async function findAllProjectContextFiles(folder: string): Promise<string[]> {
  const found: string[] = [];
  let entriesLeft = MAX_ENTRIES;
  let level = [''];
  while (level.length > 0 && found.length < MAX_CONTEXT_FILES) {
    const files: string[] = [];
    const subfolders: string[] = [];
    for (const parent of level) {
      if (entriesLeft === 0) break;
      const entries = await readEntries(join(folder, parent), entriesLeft);
      entriesLeft -= entries.length;
      for (const entry of entries) {
        const path = parent + entry.name;
        if (entry.isDirectory() && isSearched(entry.name)) subfolders.push(`${path}/`);
        if (!entry.isDirectory() && contextFile.test(entry.name)) files.push(path);
      }
    }
    found.push(...files.toSorted((a, b) => a.localeCompare(b)));
    level = subfolders;
  }
  return found.slice(0, MAX_CONTEXT_FILES);
}

/** Returns the block that lists the files, or an empty string if there are none. */
export function getProjectContextFilesPrompt(workingDirectory = '', files: string[]): string {
  if (files.length === 0) return '';
  return [
    `<project_context_files working_directory="${asAttribute(workingDirectory)}">`,
    ...files.map((path) => `- ${asFact(path)}${path.includes('/') ? '' : ' (root)'}`),
    '</project_context_files>',
  ].join('\n');
}

function isSearched(folderName: string): boolean {
  return !folderName.startsWith('.') && !EXCLUDED_DIRECTORIES.includes(folderName);
}

/** Returns at most `limit` entries of a folder. Returns an empty list if it cannot be read. */
async function readEntries(folder: string, limit: number): Promise<Dirent[]> {
  const entries: Dirent[] = [];
  try {
    for await (const entry of await opendir(folder)) {
      entries.push(entry);
      if (entries.length === limit) break;
    }
  } catch (error) {
    log.debug(`No context files from ${folder}:`, error);
  }
  return entries;
}
