import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '@zorva-agent/shell/find-browser';
import { buildApplication } from '../apps/desktop/scripts/build.ts';

/**
 * Prepares everything for a command that runs the application: installs a browser if necessary, and builds the current
 * sources.
 */
export async function prepareApplication(options?: { withPages: boolean }): Promise<void> {
  installBrowserIfMissing();
  await buildApplication(options);
}

/**
 * Installs a browser if there is none. Does this only for root on Debian, as in a container or on a CI machine. On
 * other machines, the application itself tells the user what to install.
 */
function installBrowserIfMissing(): void {
  const isDebianRoot = process.getuid?.() === 0 && existsSync('/etc/debian_version');
  if (findBrowser() || !isDebianRoot) return;
  console.log('Installing Chromium …');
  const apt = (...args: string[]) =>
    spawnSync('apt-get', ['-qq', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
  apt('update');
  apt('install', '-y', 'chromium', 'fonts-noto-color-emoji');
}
