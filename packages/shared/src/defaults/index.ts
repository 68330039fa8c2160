import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as z from 'zod';
import { CONFIG_DIR, getBundledAssetsDir } from '../directories/index.ts';
import { atomicWriteFileSync, createLogger, readJsonFileSync } from '../utils/index.ts';
import { permissionMode, thinkingLevel } from '../validation/index.ts';

const log = createLogger('defaults');

const schema = z.object({
  defaults: z.object({
    notificationsEnabled: z.boolean(),
    colorTheme: z.string(),
    autoCapitalisation: z.boolean(),
    sendMessageKey: z.enum(['enter', 'cmd-enter']),
    spellCheck: z.boolean(),
    keepAwakeWhileRunning: z.boolean(),
  }),
  /** The defaults of a new workspace, and of a new session if its workspace has no defaults. */
  workspaceDefaults: z.object({
    thinkingLevel,
    permissionMode,
    cyclablePermissionModes: z.array(permissionMode),
    localMcpServers: z.object({ enabled: z.boolean() }),
  }),
});

/** The built-in values of settings that the user has not changed. */
export type ConfigDefaults = z.infer<typeof schema>;

const FILE_NAME = 'config-defaults.json';
let isSynced = false;

export function loadConfigDefaults(): ConfigDefaults {
  const file = join(CONFIG_DIR, FILE_NAME);
  if (!existsSync(file)) {
    throw new Error(`config-defaults.json not found at ${file}. Ensure ensureConfigDir() was called at startup.`);
  }
  return schema.parse(readJsonFileSync(file));
}

/**
 * Copies the defaults of the current version into the configuration folder. Only the first call in a process has an
 * effect.
 */
export function syncConfigDefaults(): void {
  if (isSynced) return;
  isSynced = true;
  const assets = getBundledAssetsDir('.');
  if (!assets) return log.debug('No bundled assets dir found - config-defaults will not be synced');
  const bundled = join(assets, FILE_NAME);
  if (!existsSync(bundled)) return log.debug(`Bundled config-defaults.json not found at: ${bundled}`);
  mkdirSync(CONFIG_DIR, { recursive: true });
  atomicWriteFileSync(join(CONFIG_DIR, FILE_NAME), readFileSync(bundled));
  log.debug('Synced config-defaults.json from bundled assets');
}

export const ensureConfigDefaults = syncConfigDefaults;
