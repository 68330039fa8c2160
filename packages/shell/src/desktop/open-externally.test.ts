/*
 * Checks what reaches the system's opener by putting a fake `xdg-open` on the PATH that logs its
 * arguments. An empty log therefore proves that no program was started. The last test uses a
 * private bus instead, where a fake file manager answers.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { openPath, openUrl, revealPath } from './open-externally.ts';
import { connectToBus, hasBusDaemon, startPrivateBus } from './private-bus.ts';

describe.runIf(process.platform === 'linux')('on Linux', () => {
  const dir = mkdtempSync(join(tmpdir(), 'open-'));
  const log = join(dir, 'opened');
  // Leading hyphens, a space, quotes, shell syntax and non-ASCII letters would each expose a path
  // that is split, run by a shell or read as an option.
  const file = join(dir, '--help $(touch pwned); "企画".txt');
  writeFileSync(file, '');

  beforeEach(() => {
    rmSync(log, { force: true });
    rmSync(join(dir, 'xdg-open'), { force: true });
    // With only this folder on the PATH, a test that does not call `install` has no `xdg-open` at
    // all. The script itself needs absolute paths such as `/bin/sleep`.
    vi.stubEnv('PATH', dir);
    // No bus answers at this address, so `revealPath` has to fall back to opening the folder.
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere/bus');
  });
  afterAll(() => rmSync(dir, { recursive: true }));

  /** Installs a stand-in for xdg-open, which writes each of its arguments into the log on a line of its own. */
  function install(end = 'exit 0') {
    writeFileSync(join(dir, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" > '${log}'\n${end}\n`, { mode: 0o755 });
  }
  const opened = () => (existsSync(log) ? readFileSync(log, 'utf8') : '');

  test('passes a path unchanged, as one argument', async () => {
    install();
    expect(await openPath(relative('.', file))).toBe('');
    expect(opened()).toBe(`${file}\n`);
  });

  test('says why nothing opened', async () => {
    expect(await openPath(file)).toContain('xdg-open');
    install('exit 3');
    expect(await openPath(file)).toContain('xdg-open: 3');
    // The failing script has still written its log. Without this removal, the check below could
    // not show that a missing file starts nothing.
    rmSync(log);
    expect(await openPath(join(dir, 'missing'))).toContain('no such file');
    expect(opened()).toBe('');
    const problem = await openUrl('https://example.com/?token=secret').catch(String);
    expect(problem).toContain('xdg-open: 3');
    expect(problem).not.toContain('secret');
  });

  test('does not wait for the application if xdg-open does', async () => {
    const open = join(dir, 'still-open');
    writeFileSync(open, '');
    // The script runs until the file is deleted, so the result comes from the five-second limit in
    // `run` and not from an exit status.
    install(`while [ -e '${open}' ]; do /bin/sleep 0.1; done`);
    expect(await openPath(file)).toBe('');
    rmSync(open);
  });

  test.each(['https://example.com/a?b=1&c=$(x)', 'http://localhost:8080/', 'mailto:ann@example.com'])(
    'opens %s',
    async (url) => {
      install();
      await openUrl(url);
      expect(opened()).toBe(`${url}\n`);
    },
  );

  test('a mail link attaches no file', async () => {
    install();
    // `%41ttachment` decodes to `Attachment`, so field names must be compared decoded and
    // regardless of case. The fields that stay keep their encoding: `%26` must not turn into a
    // separator.
    await openUrl('mailto:ann@example.com?attach=/etc/passwd&subject=A%20b%26c&%41ttachment=~/key&body=%E8%8C%B6');
    expect(opened()).toBe('mailto:ann@example.com?subject=A%20b%26c&body=%E8%8C%B6\n');
  });

  // The first three parse as addresses but have a protocol that is not allowed. Paths and options
  // already fail in `new URL`.
  test.each(['file:///etc/passwd', 'javascript:alert(1)', 'applink://x', '/etc/passwd', '--version', ''])(
    'refuses %s',
    async (url) => {
      install();
      await expect(openUrl(url)).rejects.toThrow();
      expect(opened()).toBe('');
    },
  );

  test('shows the folder where no file manager can select the file', async () => {
    install();
    expect(await revealPath(file)).toBe('');
    expect(opened()).toBe(`${dir}\n`);
  });

  test.skipIf(!hasBusDaemon())('lets the file manager select the file (needs dbus-daemon)', async () => {
    // Brings back the real PATH, which `beforeEach` has replaced, so that `dbus-daemon` can be
    // found.
    vi.unstubAllEnvs();
    const privateBus = await startPrivateBus();
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', privateBus.address);
    const { connection, library, disconnect } = await connectToBus();
    const shown: unknown[] = [];
    connection.addMethodHandler((call) => {
      shown.push(call.member, ...call.body);
      connection.send(library.Message.newMethodReturn(call));
      return true;
    });
    await connection.requestName('org.freedesktop.FileManager1');
    expect(await revealPath(file)).toBe('');
    expect(shown).toEqual(['ShowItems', [pathToFileURL(file).href], '']);
    disconnect();
    privateBus.stop();
  });
});
