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
    // Only logged. Saving the configuration also installs the icons, and must not fail because of them.
    log.debug('Could not install the built-in icons:', error);
  }
}
