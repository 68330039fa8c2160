import { mkdirSync } from 'node:fs';
import { syncConfigDefaults } from '../defaults/index.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { initializeDocs } from '../docs/index.ts';
import { ensureToolIcons } from '../tool-icons/index.ts';

/** Makes the configuration folder and the files that the application puts there. Call it before writing there. */
export function ensureConfigDir(): void {
  mkdirSync(CONFIG_DIR, { recursive: true });
  initializeDocs();
  syncConfigDefaults();
  ensureToolIcons();
}
