import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

// Where everything of the user's lies that belongs to no workspace. Fixed for the life of the process.

const usualConfigDir = join(homedir(), '.tolvan-rudozivori');

/** Configuration, preferences, drafts, themes, tool icons and release notes. */
export const CONFIG_DIR = process.env.TOLVAN_CONFIG_DIR || process.env.ZORVA_CONFIG_DIR || usualConfigDir;

/** Credentials and the agents' docs: always here. */
export const LEGACY_CONFIG_DIR = join(homedir(), '.zorva-agent');

/** What two instances must not share: one with another configuration folder has it in there. */
const instanceDir = resolve(CONFIG_DIR) === usualConfigDir ? LEGACY_CONFIG_DIR : join(CONFIG_DIR, '.zorva-agent');

export const DEFAULT_WORKSPACES_DIR = join(instanceDir, 'workspaces');

export const WINDOW_STATE_FILE = join(instanceDir, 'window-state.json');

/** Makes the folder that holds the credentials, closed to other users. Call it before writing there. */
export function ensureLegacyConfigDir(): string {
  mkdirSync(LEGACY_CONFIG_DIR, { recursive: true, mode: 0o700 });
  return LEGACY_CONFIG_DIR;
}

let assetsRoot: string | undefined;

/** Called once, at start, with the folder of the main process's program. */
export function setBundledAssetsRoot(folder: string): void {
  assetsRoot = folder;
}

/**
 * A folder of the built-in assets, "." for all of them; null when there is none. Without a recorded root (in a script
 * or a test), the current folder's are taken. The application itself must not: a stranger's project may have a folder
 * of that name.
 */
export function getBundledAssetsDir(subfolder: string): string | null {
  const candidates = assetsRoot
    ? [join(assetsRoot, 'resources', subfolder)]
    : [join('resources', subfolder), join('dist', 'resources', subfolder)].map((path) => join(process.cwd(), path));
  return candidates.find((path) => existsSync(path)) ?? null;
}
