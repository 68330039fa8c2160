import { join } from 'node:path';
import { addMissingAssets } from '../directories/bundled-files.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('tool-icons');

/** The folder with the icons of command-line tools, and the list that assigns them to commands. */
export function getToolIconsDir(): string {
  return join(CONFIG_DIR, 'tool-icons');
}

export function ensureToolIcons(): void {
  try {
    addMissingAssets('tool-icons', getToolIconsDir());
  } catch (error) {
    // Ignored, because saving the configuration also installs the icons, and must not fail for such a reason.
    log.debug('Could not install the built-in icons:', error);
  }
}
