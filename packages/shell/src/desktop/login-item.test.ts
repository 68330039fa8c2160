/*
 * Takes one autostart entry through its life in a temporary config folder: absent, on, turned off
 * by the desktop, on again, removed. Each step builds on the file that the step before left
 * behind.
 */
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { getLoginItem, setLoginItem } from './login-item.ts';

const config = mkdtempSync(join(tmpdir(), 'login-item-'));
afterAll(() => rmSync(config, { recursive: true }));

test.runIf(process.platform === 'linux')('a login item is what desktops on Linux start at login', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', config);
  const app = { id: 'app', name: 'App', command: ['/opt/app', '--x'] };
  const file = join(config, 'autostart', 'app.desktop');
  expect(await getLoginItem(app)).toBe(false);

  await setLoginItem(app, { isOn: true, startsHidden: true });
  expect(await getLoginItem(app)).toBe(true);
  expect(readFileSync(file, 'utf8')).toContain('\nExec=/opt/app --x --hidden\n');
  // A leftover temporary file from the atomic write would show up here as a second name.
  expect(readdirSync(join(config, 'autostart'))).toEqual(['app.desktop']);

  appendFileSync(file, 'Hidden=true\n'); // what a desktop writes when the user turns the item off in its settings
  expect(await getLoginItem(app)).toBe(false);
  // Turning the item on rewrites the whole file, which drops the appended `Hidden=true`.
  await setLoginItem(app, { isOn: true, startsHidden: false });
  expect(await getLoginItem(app)).toBe(true);

  await setLoginItem(app, { isOn: false, startsHidden: true });
  expect(await getLoginItem(app)).toBe(false);
  // The file is already gone, so this passes only because a missing file is no error for the
  // removal.
  await setLoginItem(app, { isOn: false, startsHidden: true });
});
