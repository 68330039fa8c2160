import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, createLogger } from '../utils/index.ts';
import { getBundledAssetsDir } from './index.ts';

const log = createLogger('directories');

/** Returns the text files in a folder of the built-in assets, by file name. */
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

/**
 * Copies built-in texts into a folder where people and agents can read them. Replaces older versions, and keeps all
 * other files.
 */
export function copyBundledTexts(texts: Map<string, string>, target: string): void {
  try {
    mkdirSync(target, { recursive: true });
    for (const [name, text] of texts) {
      const file = join(target, name);
      if (!existsSync(file) || readFileSync(file, 'utf8') !== text) atomicWriteFileSync(file, text);
    }
  } catch (error) {
    // The application works without these files.
    log.error(`Failed to put the built-in texts into ${target}:`, error);
  }
}

/**
 * Copies the built-in files that are missing in the target folder. Keeps existing files, because the user may have
 * changed them.
 */
export function addMissingAssets(subfolder: string, target: string): void {
  mkdirSync(target, { recursive: true });
  const folder = getBundledAssetsDir(subfolder);
  if (!folder) return;
  for (const name of readdirSync(folder)) {
    const file = join(target, name);
    if (!existsSync(file)) atomicWriteFileSync(file, readFileSync(join(folder, name)));
  }
}
