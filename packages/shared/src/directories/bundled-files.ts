import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, createLogger } from '../utils/index.ts';
import { getBundledAssetsDir } from './index.ts';

const log = createLogger('directories');

/** The text files of a folder of the built-in assets, by name. */
export function readBundledTexts(subfolder: string): Map<string, string> {
  const folder = bundledTextsDir(subfolder);
  const texts = new Map<string, string>();
  if (!existsSync(folder)) return texts;
  let names: string[] = [];
  try {
    names = readdirSync(folder);
  } catch {
    log.warn(`Could not read assets dir: ${folder}`);
  }
  for (const name of names) {
    try {
      texts.set(name, readFileSync(join(folder, name), 'utf8'));
    } catch (error) {
      log.error(`Failed to load ${join(folder, name)}:`, error);
    }
  }
  return texts;
}

export function bundledTextsDir(subfolder: string): string {
  return getBundledAssetsDir(subfolder) ?? join(process.cwd(), 'resources', subfolder);
}

/** Puts built-in texts where people and agents read them, over older ones. Other files there stay. */
export function copyBundledTexts(texts: Map<string, string>, target: string): void {
  try {
    mkdirSync(target, { recursive: true });
    for (const [name, text] of texts) {
      const file = join(target, name);
      if (!existsSync(file) || readFileSync(file, 'utf8') !== text) atomicWriteFileSync(file, text);
    }
  } catch (error) {
    // The application works without them.
    log.error(`Failed to put the built-in texts into ${target}:`, error);
  }
}

/** Adds the files of a folder of the built-in assets that are missing. What is there stays: it may be the user's own. */
export function addMissingAssets(subfolder: string, target: string): void {
  mkdirSync(target, { recursive: true });
  const folder = getBundledAssetsDir(subfolder);
  if (!folder) return;
  for (const name of readdirSync(folder)) {
    const file = join(target, name);
    if (!existsSync(file)) atomicWriteFileSync(file, readFileSync(join(folder, name)));
  }
}
