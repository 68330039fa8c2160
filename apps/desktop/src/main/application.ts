import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { PRODUCT_NAME } from '@zorva-agent/shared/branding';

const { env } = process;

/** The scheme that pages write into their links, whichever the system has been told of. */
export const DEFAULT_DEEPLINK_SCHEME = 'tolvanrudozivori';

/** A scheme of its own lets an instance run beside another. */
export const DEEPLINK_SCHEME = (
  env.TOLVAN_DEEPLINK_SCHEME ||
  env.ZORVA_DEEPLINK_SCHEME ||
  DEFAULT_DEEPLINK_SCHEME
).toLowerCase();

const program = resolve(process.argv[1] ?? '');
const programFolder = dirname(program);

/** This application, as the shell, the tray, the login item and the URL scheme know it. */
export const application = {
  id: 'tolvan-agents',
  name: env.TOLVAN_APP_NAME || env.ZORVA_APP_NAME || PRODUCT_NAME,
  scheme: DEEPLINK_SCHEME,
  command: [process.execPath, program],
  icon: join(programFolder, 'resources', 'icon.png'),
  programFolder,
  isPackaged: existsSync(join(programFolder, 'release.json')),
  isHeadless: env.TOLVAN_HEADLESS === '1',
};
