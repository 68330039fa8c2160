/*
 * Builds the launcher and a tiny application into real releases, serves updates from a local feed,
 * and checks which version runs. The tests publish versions and start the launcher as a child
 * process, then look at the printed version, the exit code or the folder of updates. State carries
 * over between starts: a start with `update` installs the newest version, and the next start tries
 * it. The order of the `publish` and `run` calls therefore matters.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { bundleAlone } from '../../../scripts/programs.ts';
import { releasePaths } from './release.ts';
import { releaseOf, startFeed, type TestFeed, writeTinyRelease } from './test-releases.ts';

const ENTRIES = { 'launch.js': 'launch.ts', 'main.js': 'test-application.ts', 'watch.js': 'trial-watch.ts' };
/**
 * Source text for the `main.js` of a test version. The import is resolved next to that file, so
 * the version must be published together with `watch.js` from `programs`.
 */
const WATCH = `const { watchTrial } = await import('./watch.js');`;

describe.skipIf(process.platform === 'win32')('tiny releases behind the real launcher (needs sh)', () => {
  const programs: Record<string, string> = {};
  let feed: TestFeed;
  let installed: string;
  let launcher: string;
  let updates: string;

  beforeAll(async () => {
    const folder = mkdtempSync(join(tmpdir(), 'programs-'));
    for (const [name, entry] of Object.entries(ENTRIES)) {
      await bundleAlone(join(import.meta.dirname, entry), join(folder, name), { minify: true });
      programs[name] = readFileSync(join(folder, name), 'utf8');
    }
    rmSync(folder, { recursive: true });
  });

  beforeEach(async () => {
    feed = await startFeed();
    installed = join(feed.scratch, 'アプリ folder');
    launcher = releasePaths(installed).launcher;
    updates = join(feed.scratch, 'config', 'updates');
    await install('1.0.0');
  });
  afterEach(() => feed.close());

  const install = (version: string) => writeTinyRelease(installed, releaseOf(version, feed.address), programs);

  function launch(program: string, ...args: string[]): ChildProcess {
    // `launch.ts` appends `updates` to the configuration folder, so the variable needs the parent
    // folder.
    const env = { ...process.env, TOLVAN_CONFIG_DIR: join(updates, '..') };
    return spawn(program, args, { env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  }

  async function outcome(child: ChildProcess) {
    let output = '';
    child.stdout?.setEncoding('utf8').on('data', (text) => (output += text));
    // Waits for `close` instead of `exit`, because a version in a process below the launcher
    // shares its stdout, and the output is complete only when that is closed.
    const [exitCode] = await once(child, 'close');
    return { output, exitCode, version: /running (\S+)/.exec(output)?.[1] };
  }

  const run = (...args: string[]) => outcome(launch(launcher, ...args));

  test('each update runs after the application has quit, the version before it is kept, and a newer installation replaces both', async () => {
    await feed.publish('2.0.0', programs);
    expect(await run('update')).toMatchObject({ version: '1.0.0' });
    // Changes only `release.json`; the program behind `runtime/node` stays the same. Since 99.0.0
    // differs from the installed release's Node version, the launcher runs 3.0.0 in a separate
    // process even after its trial, and must hand on its exit code.
    await feed.publish('3.0.0', programs, { node: '99.0.0' });
    expect(await run('update')).toMatchObject({ version: '2.0.0' });
    await feed.publish('4.0.0', programs);
    expect(await run()).toMatchObject({ version: '3.0.0' });
    expect(await run('update')).toMatchObject({ version: '3.0.0', exitCode: 0 });
    await run('update');
    expect(readdirSync(updates)).toEqual(['3.0.0', '4.0.0', 'current.json']);

    const link = join(feed.scratch, 'link');
    symlinkSync(launcher, link);
    // The version must report the launcher itself instead of the link, and receive the argument
    // with the space in one piece.
    const { output } = await outcome(launch(link, 'app://a b'));
    expect(output).toContain(`running 4.0.0 ${JSON.stringify([launcher, 'app://a b'])}`);

    // Without `runtime/node`, `readRelease` returns null for 4.0.0, so the version before it has
    // to run.
    rmSync(join(updates, '4.0.0', 'runtime'), { recursive: true });
    expect(await run()).toMatchObject({ version: '3.0.0' });
    await install('5.0.0');
    expect(await run('update')).toMatchObject({ version: '5.0.0' });
    expect(readdirSync(updates)).toEqual(['current.json']);
  });

  // Ending without a word gives exit code 0, but still counts as a failure, because the version
  // has not confirmed its start. Spinning blocks the main thread, so only a timer in another
  // thread can end it.
  test.each([
    ['throws', 'throw new Error("broken")'],
    ['ends without a word', ''],
    ['crashes', 'process.kill(process.pid, "SIGKILL")'],
    ['waits for ever', `${WATCH} watchTrial(100); setInterval(() => {}, 1000)`],
    ['spins', `${WATCH} watchTrial(100); for (;;);`],
  ])('a version that %s is replaced by the former one, and not offered again', async (_, main) => {
    await feed.publish('2.0.0', programs);
    await run('update');
    await feed.publish('3.0.0', { ...programs, 'main.js': main });
    await run('update');
    // In this one start, 3.0.0 fails its trial and 2.0.0 takes over. The feed still names 3.0.0,
    // yet the check ends in `idle`.
    expect(await run('update')).toMatchObject({ version: '2.0.0', output: expect.stringContaining('state idle') });
    expect(readdirSync(updates)).toEqual(['2.0.0', 'current.json']);
  });

  test('a version that has started in time is not ended by the limit', async () => {
    // Stops the watch at once and loads the real program after 1500 ms. A watch that was still
    // running would kill the process at 1000 ms, before it prints a version.
    const main = `${WATCH} await watchTrial(1000)(); setTimeout(() => import('./started.js'), 1500)`;
    await feed.publish('2.0.0', { ...programs, 'started.js': programs['main.js'] ?? '', 'main.js': main });
    await run('update');
    expect(await run()).toMatchObject({ version: '2.0.0', exitCode: 0 });
  });

  test('a trial that ends because of another instance or a signal is repeated', async () => {
    // Exit code 100 is `UNTRIED_EXIT` plus 0, so the launcher exits with 100 - 100 = 0 and the
    // trial stays open.
    const main = `
      console.log('running 2.0.0');
      if (process.argv.includes('second')) process.exit(100);
      setInterval(() => {}, 1000);`;
    await feed.publish('2.0.0', { 'main.js': main });
    await run('update');
    expect(await run('second')).toMatchObject({ version: '2.0.0', exitCode: 0 });
    const child = launch(launcher);
    // The first output shows that the version is running, so the launcher can already pass the
    // signal on.
    child.stdout?.once('data', () => child.kill());
    expect((await outcome(child)).output).toBe('running 2.0.0\n');
    expect(await run('second')).toMatchObject({ version: '2.0.0' });

    writeFileSync(join(updates, 'current.json'), '{"version": "2.');
    expect(await run()).toMatchObject({ version: '1.0.0' });
  });

  test('no files are left behind if the disk becomes full while an update is unpacked', async () => {
    await feed.publish('2.0.0', { large: 'x'.repeat(3_000_000) });
    // The repeated letter compresses well, so the archive stays below the file size limit and only
    // the unpacked file of 3,000,000 bytes exceeds it.
    const { output } = await outcome(launch('sh', '-c', 'ulimit -f 1000; exec "$0" update', launcher));
    expect(output).toMatch(/state error .*EFBIG/);
    expect(readdirSync(updates)).toEqual([]);
  });

  test('after a kill at any step, the next start runs a complete version', async () => {
    const parts = Object.fromEntries(Array.from({ length: 300 }, (_, number) => [`part-${number}`, 'x'.repeat(9000)]));
    await feed.publish('2.0.0', { ...programs, ...parts });
    const scratchHas = (path: string) => readdirSync(updates).some((name) => existsSync(join(updates, name, path)));
    // These follow the order of the steps in `download`, and end with the switch to the new
    // version.
    const moments = [
      () => scratchHas('archive'),
      () => scratchHas('release/app/part-10'),
      () => scratchHas('release/archive.sha256'),
      () => existsSync(join(updates, '2.0.0')),
      () => readdirSync(updates).some((name) => name.startsWith('current.json')),
    ];
    const seen = new Set<string | undefined>();
    for (const isMoment of moments) {
      rmSync(updates, { recursive: true, force: true });
      // The folder must exist before the timer runs, because `readdirSync` throws if it is
      // missing.
      mkdirSync(updates, { recursive: true });
      const child = launch(launcher, 'update');
      // The installed 1.0.0 runs inside the launcher's own process, so this kills the download
      // itself, and its `finally` block cannot clean up.
      const timer = setInterval(() => isMoment() && child.kill('SIGKILL'), 1);
      await outcome(child);
      clearInterval(timer);

      // Depending on the moment of the kill, this start runs 1.0.0 and installs the update again,
      // or already runs 2.0.0. The start after it must run 2.0.0 in both cases.
      seen.add((await run('update')).version);
      expect(await run()).toMatchObject({ version: '2.0.0' });
      expect(readdirSync(updates)).toEqual(['2.0.0', 'current.json']);
      expect(readdirSync(join(updates, '2.0.0', 'app')).filter((name) => name in parts)).toHaveLength(300);
    }
    // Checks that nothing else was seen, such as `undefined` from a start that printed no version.
    // It does not require both versions to occur.
    expect(['1.0.0', '2.0.0']).toEqual(expect.arrayContaining([...seen]));
  });
});
