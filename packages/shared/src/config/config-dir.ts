import { mkdirSync } from 'node:fs';
import { syncConfigDefaults } from '../defaults/index.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { initializeDocs } from '../docs/index.ts';
import { ensureToolIcons } from '../tool-icons/index.ts';

/** Makes the configuration folder, with what the application puts there. Whoever writes into it calls this first. */
export function ensureConfigDir(): void {
  mkdirSync(CONFIG_DIR, { recursive: true });
  initializeDocs();
  syncConfigDefaults();
  ensureToolIcons();
}
