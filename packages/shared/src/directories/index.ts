import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

// Where everything of the user's lies that belongs to no workspace. Fixed for the life of the process.

const usualConfigDir = join(homedir(), '.tolvan-rudozivori');

/** Configuration, preferences, drafts, themes, tool icons and release notes. */
export const CONFIG_DIR = process.env.TOLVAN_CONFIG_DIR || process.env.ZORVA_CONFIG_DIR || usualConfigDir;

/** What all instances of the application share: the agents' docs and the runtimes' logs. */
export const LEGACY_CONFIG_DIR = join(homedir(), '.zorva-agent');

/** What two instances must not share: one with another configuration folder has it in there. */
const instanceDir = resolve(CONFIG_DIR) === usualConfigDir ? LEGACY_CONFIG_DIR : join(CONFIG_DIR, '.zorva-agent');

export const DEFAULT_WORKSPACES_DIR = join(instanceDir, 'workspaces');

export const WINDOW_STATE_FILE = join(instanceDir, 'window-state.json');

/** The sealed store of every key and token. Call `ensureInstanceDir` before writing it. */
export function getCredentialsPath(): string {
  return join(instanceDir, 'credentials.enc');
}

/** Makes the folder of the credentials, the windows' places and the new workspaces, closed to other users. */
export function ensureInstanceDir(): string {
  return ensurePrivateDir(instanceDir);
}

/** Makes the shared folder, closed to other users. Call it before writing there. */
export function ensureLegacyConfigDir(): string {
  return ensurePrivateDir(LEGACY_CONFIG_DIR);
}

function ensurePrivateDir(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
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
