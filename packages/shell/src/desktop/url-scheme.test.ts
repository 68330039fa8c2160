/*
 * Runs `claimUrlScheme` with a temporary home folder, and checks the `.desktop` file it leaves and
 * its calls of `xdg-mime`. `PATH` decides which `xdg-mime` is found: a script that logs its
 * arguments, none at all, or the installed one.
 */
import { execFile, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { claimUrlScheme } from './url-scheme.ts';

describe.runIf(process.platform === 'linux')('on Linux', () => {
  let home: string;
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'url-scheme-'));
    vi.stubEnv('HOME', home);
    // Without these variables, the application's file goes to `.local/share` in the temporary
    // home, and xdg-utils does not pick the tools of the desktop that runs the tests.
    for (const name of ['XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CURRENT_DESKTOP', 'DESKTOP_SESSION'])
      vi.stubEnv(name, undefined);
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });

  test('runs xdg-mime only when something has changed, and again after a failure', async () => {
    const calls = join(home, 'calls');
    const xdgMime = join(home, 'bin', 'xdg-mime');
    mkdirSync(join(home, 'bin'));
    vi.stubEnv('PATH', join(home, 'bin'));
    const app = { id: 'app', name: 'App', command: ['/opt/app'] };
    const claim = () => claimUrlScheme(app, 'applink');
    const standIn = (status: number) =>
      writeFileSync(xdgMime, `#!/bin/sh\necho "$@" >> '${calls}'\nexit ${status}\n`, { mode: 0o755 });

    // The first claim fails before the file is written, so the second calls `xdg-mime` again. The
    // third finds an unchanged file and returns early. This makes two logged calls, as the script
    // logs before it exits.
    standIn(1);
    await expect(claim()).rejects.toThrow();
    standIn(0);
    await claim();
    await claim();
    const call = 'default app.desktop x-scheme-handler/applink\n';
    expect(readFileSync(calls, 'utf8')).toBe(call.repeat(2));
    // A new command changes the `Exec` line, so the file no longer matches.
    app.command = ['/opt/moved/app'];
    await claim();
    expect(readFileSync(calls, 'utf8')).toBe(call.repeat(3));
  });

  test('lists the application also where there is no xdg-mime', async () => {
    // This folder does not exist, so starting `xdg-mime` fails with `ENOENT`, the one error that
    // is ignored.
    vi.stubEnv('PATH', join(home, 'empty'));
    await claimUrlScheme({ id: 'app', name: 'App', command: ['/opt/app'], isListed: true }, 'applink');
    const entry = readFileSync(join(home, '.local/share/applications/app.desktop'), 'utf8');
    expect(entry).toContain('Categories=Development;');
  });

  // The status is null, not 0, if the program cannot be started.
  const hasXdgUtils = spawnSync('xdg-mime', ['--version']).status === 0;

  test.skipIf(!hasXdgUtils)('a link that any program opens reaches the application (needs xdg-utils)', async () => {
    const app = join(home, 'app');
    const output = join(home, 'links');
    writeFileSync(app, `#!/bin/sh\necho "$@" >> '${output}'\n`, { mode: 0o755 });
    await claimUrlScheme({ id: 'app', name: 'App', command: [app, '--open'] }, 'applink');
    vi.stubEnv('DISPLAY', ':none'); // without a display, xdg-open would look only for text browsers
    // `&` and `$HOME` would change if a shell interpreted the link on its way.
    await promisify(execFile)('xdg-open', ['applink://sessions?a=1&b=$HOME']);
    await expect.poll(() => readFileSync(output, 'utf8')).toBe('--open applink://sessions?a=1&b=$HOME\n');
  });
});
