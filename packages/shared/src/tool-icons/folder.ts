import { join } from 'node:path';
import { addMissingAssets } from '../directories/bundled-files.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('tool-icons');

/** Where the icons of command-line tools lie, with the table that says which command has which. */
export function getToolIconsDir(): string {
  return join(CONFIG_DIR, 'tool-icons');
}

export function ensureToolIcons(): void {
  try {
    addMissingAssets('tool-icons', getToolIconsDir());
  } catch (error) {
    // Icons only decorate: saving the configuration, which comes this way, must not fail for them.
    log.debug('Could not install the built-in icons:', error);
  }
}
