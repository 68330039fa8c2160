import { mkdirSync } from 'node:fs';
import { syncConfigDefaults } from '../defaults/index.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { initializeDocs } from '../docs/index.ts';
import { ensureToolIcons } from '../tool-icons/index.ts';

/** Creates the configuration folder and the application's own files in it. Call this before writing to the folder. */
export function ensureConfigDir(): void {
  mkdirSync(CONFIG_DIR, { recursive: true });
  initializeDocs();
  syncConfigDefaults();
  ensureToolIcons();
}
