import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '@zorva-agent/shell/find-browser';
import { buildApplication } from '../apps/desktop/scripts/build.ts';

/** Whatever a command needs that runs the application: a browser, and a build of what there is now. */
export async function prepareApplication(options?: { withPages: boolean }): Promise<void> {
  installBrowserIfMissing();
  await buildApplication(options);
}

/** On Debian as root (a container, a CI machine) a missing browser is installed; elsewhere the application says what to install. */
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
