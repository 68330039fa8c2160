import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { loadStoredConfig } from '@zorva-agent/shared/config';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { readJsonFileSync, writeJsonFileSync } from '@zorva-agent/shared/utils';
import { listOf } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import { mainLog } from './logger.ts';

// Sessions and workspaces name their working folders too, but agents and strangers can write those files. So what the
// person has chosen is kept apart from them, and is read only once.

const FILE = join(CONFIG_DIR, 'chosen-folders.json');

let folders: ReadonlySet<string> | undefined;
const files = new Set<string>();

/** The working folders and workspaces that the person has chosen, and the files since the start. */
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

export function rememberFiles(chosen: string[]): void {
  for (const file of chosen) files.add(file);
}

/** Older versions kept no list. At the first start with one, the working folders of all sessions count as chosen. */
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
