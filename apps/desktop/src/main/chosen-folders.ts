import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { loadStoredConfig } from '@zorva-agent/shared/config';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { readJsonFileSync, writeJsonFileSync } from '@zorva-agent/shared/utils';
import { listOf } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import { mainLog } from './logger.ts';

// Pages can read only the folders and files that the user has chosen. This module stores the chosen folders in a file
// of its own. The files of sessions and workspaces contain folders too, but agents and other people can change them.
// The file is read only once, so that later changes of it have no effect.

const FILE = join(CONFIG_DIR, 'chosen-folders.json');

let folders: ReadonlySet<string> | undefined;
const files = new Set<string>();

/**
 * Returns the working folders and workspaces that the user has chosen, and the files that the user has chosen since the
 * application started.
 */
export function getChosenPaths(): string[] {
  const workspaces = loadStoredConfig()?.workspaces ?? [];
  return [...getFolders(), ...files, ...workspaces.map(({ rootPath }) => rootPath)];
}

export function rememberFolders(chosen: (string | undefined)[]): void {
  const known = getFolders();
  const all = new Set([
    ...known,
    ...chosen.filter((folder) => folder !== undefined).filter((folder) => isAbsolute(folder)),
  ]);
  if (all.size === known.size && existsSync(FILE)) return;
  folders = all;
  try {
    writeJsonFileSync(FILE, [...all]);
  } catch (error) {
    mainLog.error('Failed to save the chosen folders:', error);
  }
}

export function isChosenFile(path: string): boolean {
  return files.has(path);
}

export function rememberFiles(chosen: string[]): void {
  for (const file of chosen) files.add(file);
}

/**
 * Creates the list if it does not exist yet, for example after an update from an older version. The list then begins
 * with the working folders of all existing sessions.
 */
export function startFolderList(workingFolders: (string | undefined)[]): void {
  if (!existsSync(FILE)) rememberFolders(workingFolders);
}

function getFolders(): ReadonlySet<string> {
  folders ??= new Set(readFolders());
  return folders;
}

function readFolders(): string[] {
  if (!existsSync(FILE)) return [];
  try {
    return listOf(z.string()).parse(readJsonFileSync(FILE));
  } catch (error) {
    mainLog.error('Failed to read the chosen folders:', error);
    return [];
  }
}
