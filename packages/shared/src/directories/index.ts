import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

// The folders of all user data that does not belong to a workspace. Their paths do not change while the process runs.

const usualConfigDir = join(homedir(), '.tolvan-rudozivori');

/** The folder of the configuration, preferences, drafts, themes, tool icons and release notes. */
export const CONFIG_DIR = process.env.TOLVAN_CONFIG_DIR || process.env.ZORVA_CONFIG_DIR || usualConfigDir;

/**
 * The folder that all instances of the application share. It contains the guides for agents and the logs of the
 * runtimes.
 */
export const LEGACY_CONFIG_DIR = join(homedir(), '.zorva-agent');

/**
 * The folder for data that each instance of the application must have for itself. For an instance with its own
 * configuration folder, it is inside that folder.
 */
const instanceDir = resolve(CONFIG_DIR) === usualConfigDir ? LEGACY_CONFIG_DIR : join(CONFIG_DIR, '.zorva-agent');

export const DEFAULT_WORKSPACES_DIR = join(instanceDir, 'workspaces');

export const WINDOW_STATE_FILE = join(instanceDir, 'window-state.json');

/** The encrypted file with all keys and tokens. Call `ensureInstanceDir` before writing it. */
export function getCredentialsPath(): string {
  return join(instanceDir, 'credentials.enc');
}

/**
 * Creates the folder that `getCredentialsPath` uses. It also contains window positions and new workspaces. Other users
 * of the machine cannot read it.
 */
export function ensureInstanceDir(): string {
  return ensurePrivateDir(instanceDir);
}

/** Creates `LEGACY_CONFIG_DIR`. Other users of the machine cannot read it. Call this before writing to the folder. */
export function ensureLegacyConfigDir(): string {
  return ensurePrivateDir(LEGACY_CONFIG_DIR);
}

function ensurePrivateDir(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

let assetsRoot: string | undefined;

/** Sets the folder of the main process's program, which contains the built-in assets. Called once, at the start. */
export function setBundledAssetsRoot(folder: string): void {
  assetsRoot = folder;
}

/**
 * Returns a folder of the built-in assets, or null if it does not exist. "." means the folder of all assets. Scripts
 * and tests set no root, so they use the assets in the current folder. The application must set the root, because its
 * current folder may be a stranger's project that has a folder with the same name.
 */
export function getBundledAssetsDir(subfolder: string): string | null {
  const candidates = assetsRoot
    ? [join(assetsRoot, 'resources', subfolder)]
    : [join('resources', subfolder), join('dist', 'resources', subfolder)].map((path) => join(process.cwd(), path));
  return candidates.find((path) => existsSync(path)) ?? null;
}
