import { dirname, join, resolve } from 'node:path';
import { DEFAULT_DEEPLINK_SCHEME, PRODUCT_NAME, PROGRAM_ID } from '@zorva-agent/shared/branding';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { takeLaunchNote } from './updates/launch-note.ts';
import { readRelease, releasePaths } from './updates/release.ts';

const { env } = process;

/** The scheme of links that open this application. Another instance with another scheme can run at the same time. */
export const DEEPLINK_SCHEME = (
  env.TOLVAN_DEEPLINK_SCHEME ||
  env.ZORVA_DEEPLINK_SCHEME ||
  DEFAULT_DEEPLINK_SCHEME
).toLowerCase();

const program = resolve(process.argv[1] ?? '');
const programFolder = dirname(program);
const release = readRelease(dirname(programFolder));
const launch = takeLaunchNote();
/**
 * The paths that the operating system stores, for example to start the application at login. They lead to the release
 * that the user has installed, even if a newer update is running. The folder of an update is deleted two updates later,
 * so a path to it would stop working.
 */
const installed = release && releasePaths(launch?.installedFolder ?? dirname(programFolder));

/** How the operating system shows and starts this application. The shell, the tray and the login item use these values. */
export const application = {
  id: PROGRAM_ID,
  name: env.TOLVAN_APP_NAME || env.ZORVA_APP_NAME || PRODUCT_NAME,
  scheme: DEEPLINK_SCHEME,
  command: installed ? [installed.launcher] : [process.execPath, program],
  icon: installed?.icon ?? join(programFolder, 'resources', 'icon.png'),
  programFolder,
  release,
  updatesFolder: launch?.updatesFolder ?? join(CONFIG_DIR, 'updates'),
  isOnTrial: launch?.isOnTrial === true,
  isPackaged: release !== null,
  isListed: release !== null,
  isHeadless: env.TOLVAN_HEADLESS === '1',
};
