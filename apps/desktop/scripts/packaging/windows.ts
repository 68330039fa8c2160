import { join, resolve } from 'node:path';
import { DEFAULT_DEEPLINK_SCHEME, PRODUCT_NAME, PROGRAM_ID } from '@zorva-agent/shared/branding';
import { releasePaths } from '../../src/main/updates/release.ts';
import { type Job, run } from './steps.ts';

// Compiles the launcher and the installer for Windows. Their scripts, launcher.nsi and installer.nsi, are in this
// folder. This code was not tested on Windows.

export function compileWindowsLauncher(folder: string): Promise<void> {
  return compile('launcher.nsi', releasePaths(folder, 'win32').launcher, {});
}

export function wrapForWindows({ release, staged }: Job, file: string): Promise<void> {
  return compile('installer.nsi', file, {
    VERSION: release.version,
    SCHEME: DEFAULT_DEEPLINK_SCHEME,
    FILES: join(staged, '*'),
  });
}

async function compile(script: string, file: string, own: Record<string, string>): Promise<void> {
  const icon = resolve('apps/desktop/resources/icon.ico');
  const constants = Object.entries({ NAME: PRODUCT_NAME, ID: PROGRAM_ID, ICON: icon, OUTPUT: file, ...own });
  const source = resolve('apps/desktop/scripts/packaging', script);
  await run('makensis', [
    '-V2',
    '-INPUTCHARSET',
    'UTF8',
    ...constants.map(([name, value]) => `-D${name}=${value}`),
    source,
  ]);
}
