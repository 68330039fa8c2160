import { join } from 'node:path';
import { addMissingAssets } from '../directories/bundled-files.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('tool-icons');

/** The folder with the icons of command-line tools, and the list that says which commands have which icon. */
export function getToolIconsDir(): string {
  return join(CONFIG_DIR, 'tool-icons');
}

export function ensureToolIcons(): void {
  try {
    addMissingAssets('tool-icons', getToolIconsDir());
  } catch (error) {
    // The error is only logged. This function also runs when the configuration is saved, and a missing icon must not
    // prevent saving.
    log.debug('Could not install the built-in icons:', error);
  }
}
