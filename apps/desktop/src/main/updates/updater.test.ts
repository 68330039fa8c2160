/*
 * Runs an `Updater` against a feed that is started for each test, with a `Versions` folder in the
 * feed's scratch directory. A test publishes or spoils a release, checks for updates, and then
 * compares the reported states, the requests that reached the feed and the files on disk. Updaters
 * made in one test share that folder but not their memory, so a second `start()` acts like a later
 * run of the application.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gunzipSync, gzipSync } from 'node:zlib';
import { ensureUsableConfig, getDismissedUpdateVersion, setDismissedUpdateVersion } from '@zorva-agent/shared/config';
import { Header, type HeaderData } from 'tar';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { describeArchive } from '../../../scripts/packaging/signing.ts';
import { put } from '../../../scripts/packaging/steps.ts';
import type { UpdateInfo } from '../../shared/records.ts';
import { formatManifest, type Manifest, manifestName } from './manifest.ts';
import type { Release } from './release.ts';
import { makeKeys, releaseOf, startFeed, type TestFeed } from './test-releases.ts';
import { Updater } from './updater.ts';
import { Versions } from './versions.ts';

let feed: TestFeed;
let versions: Versions;

beforeEach(async () => {
  feed = await startFeed();
  versions = new Versions(join(feed.scratch, 'updates'));
  ensureUsableConfig();
});
afterEach(() => feed.close());

function start(release: Release | null = releaseOf('1.9.0', feed.address)) {
  const states: UpdateInfo['downloadState'][] = [];
  const progress: number[] = [];
  const quit = vi.fn();
  const updater = new Updater({
    release,
    versions,
    // Gets an entry only for changes that set `downloadState`. Plain percentages go to
    // `onProgress`, so `states` can be compared as an exact sequence.
    onChange: ({ downloadState }) => states.push(downloadState),
    onProgress: (percent) => progress.push(percent),
    quit,
  });
  /** Checks for updates, and waits until the download has ended. */
  const update = async () => {
    await updater.checkForUpdates();
    // `checkForUpdates` resolves while the download still runs in the background, so its own
    // result could still say 'downloading'.
    await expect.poll(() => updater.getUpdateInfo().downloadState).not.toBe('downloading');
    return updater.getUpdateInfo();
  };
  return { updater, states, progress, quit, update };
}

/**
 * Reads the launcher's choice, which `switchTo` writes. A version that is downloaded but not
 * installed therefore gives undefined.
 */
const startsNext = () => versions.findNewerThan('1.9.0')?.release.version;
/**
 * The folder may not exist before the first download. Scratch folders that were left behind would
 * be listed too.
 */
const stored = () => (existsSync(versions.folder) ? readdirSync(versions.folder) : []);
const archiveOf = ({ file }: Manifest) => join(feed.folder, file);
const announce = (text: string) => writeFileSync(feed.manifestFile, text);
/**
 * Signs with the feed's own key, so that a manifest with wrong content passes the signature check
 * and is refused for that content.
 */
const announceSigned = (manifest: Manifest) => announce(formatManifest(manifest, feed.privateKey));

test('finds a newer version, downloads it once for checks that overlap, and installs it', async () => {
  await feed.publish('1.10.0');
  setDismissedUpdateVersion('1.10.0');
  const { updater, states, progress, quit, update } = start();
  expect(() => updater.installUpdate()).toThrow('No update ready to install');

  // The launch check first waits for the tidying. By then the second call has stored its promise
  // in `#checking`, and the launch check joins it. Hence one request for the manifest and one for
  // the archive.
  const [onLaunch] = await Promise.all([updater.checkForUpdatesOnLaunch(), updater.checkForUpdates()]);
  // A dismissed version only changes this result. It is downloaded all the same, as the states
  // below show.
  expect(onLaunch).toEqual({ action: 'skipped', reason: 'dismissed', version: '1.10.0' });
  await expect.poll(() => states).toEqual(['downloading', 'ready']);
  expect(feed.requests).toEqual([manifestName(process), '1.10.0.tar.gz']);
  expect([progress.at(-1), startsNext()]).toEqual([100, undefined]);

  updater.installUpdate();
  // Installing writes the launcher's choice and clears the dismissal before it calls `quit`.
  // `isUpdating` must be true by then, because it decides whether the application starts again.
  expect([startsNext(), updater.isUpdating(), getDismissedUpdateVersion()]).toEqual(['1.10.0', true, null]);
  expect(quit).toHaveBeenCalledOnce();
  // A check during the installation returns early and leaves the state alone.
  expect(await update()).toMatchObject({ downloadState: 'installing' });
});

// Each row spoils a published 2.0.0 in one way, and the pattern shows which check refused it.
// Bytes 4 and 5 of the first row lie in the timestamp of the gzip header, so that archive keeps
// its length and can still be unpacked.
test.each<[string, (manifest: Manifest) => unknown, RegExp]>([
  [
    'a changed archive',
    (m) => writeFileSync(archiveOf(m), readFileSync(archiveOf(m)).fill(0, 4, 5).fill(7, 5, 6)),
    /壊れています/,
  ],
  ['a longer archive', (m) => writeFileSync(archiveOf(m), 'more', { flag: 'a' }), /壊れています/],
  ['a missing archive', (m) => rmSync(archiveOf(m)), /404/],
  [
    'a changed manifest',
    () => announce(readFileSync(feed.manifestFile, 'utf8').replace('2.0.0', '3.0.0')),
    /署名が正しくない/,
  ],
  ['an unsigned manifest', (m) => announce(formatManifest(m)), /署名がない/],
  ['another key', (m) => announce(formatManifest(m, makeKeys().privateKey)), /署名が正しくない/],
  ["a hotel's login page", () => announce('<html>'), /情報を読み取れません/],
  ["another platform's manifest", (m) => announceSigned({ ...m, platform: 'aix' }), /aix-.* 用/],
  ['a version that is a path', (m) => announceSigned({ ...m, version: '9.0.0/../..' }), /情報を読み取れません/],
  ['an archive of another version', (m) => announceSigned({ ...m, version: '2.0.1' }), /含まれていません/],
  [
    'a cut download',
    (m) => feed.answers.set(m.file, (request, response) => response.write('x', () => request.socket.destroy())),
    /ダウンロードの中断/,
  ],
])('%s leaves everything as it was', async (_, spoil, error) => {
  await spoil(await feed.publish('2.0.0'));
  const { updater, states, update } = start();
  expect(await update()).toMatchObject({ downloadState: 'error', error: expect.stringMatching(error) });
  // Without a ready version this must do nothing. If it wrote a choice, `current.json` would
  // appear in `stored()`.
  updater.switchToReadyUpdate();
  expect(states).not.toContain('ready');
  expect(stored()).toEqual([]);

  // The same updater must recover. A failed download does not put the version on the `failed`
  // list, which is for versions that could not start.
  feed.answers.clear();
  await feed.publish('2.0.0');
  expect(await update()).toMatchObject({ downloadState: 'ready', error: undefined });
});

test.each<[string, (outside: string) => HeaderData[]]>([
  ['a path that climbs', () => [{ path: 'r/../../../outside/kept' }]],
  ['a link to a folder', (linkpath) => [{ path: 'r/a', type: 'SymbolicLink', linkpath }, { path: 'r/a/kept' }]],
  ['a link that climbs', () => [{ path: 'r/archive.sha256', type: 'SymbolicLink', linkpath: '../../../outside/kept' }]],
  ['a hard link', () => [{ path: 'r/archive.sha256', type: 'Link', linkpath: 'r/../../../outside/kept' }]],
])('a signed archive with %s reaches nothing outside its folder', async (_, entriesFor) => {
  const kept = join(feed.scratch, 'outside', 'kept');
  await put(kept, 'mine');
  const archive = archiveOf(await feed.publish('2.0.0'));
  const blocks = entriesFor(dirname(kept)).map((entry) => {
    // A tar header fills one block of 512 bytes. With size 0 no data follows, so the block is a
    // complete entry.
    const block = Buffer.alloc(512);
    new Header({ type: 'File', size: 0, mode: 0o644, ...entry }).encode(block);
    return block;
  });
  // The extra entries go in front, because a tar archive ends with empty blocks and a reader may
  // ignore what follows them.
  writeFileSync(archive, gzipSync(Buffer.concat([...blocks, gunzipSync(readFileSync(archive))])));
  // Describes and signs the archive after the change, so that the refusal comes from its entries
  // and not from a mismatch with the manifest.
  announceSigned(await describeArchive(archive, releaseOf('2.0.0')));
  expect(await start().update()).toMatchObject({ downloadState: 'error' });
  expect([readFileSync(kept, 'utf8'), existsSync(versions.folderOf('2.0.0'))]).toEqual(['mine', false]);
});

// Covers an equal and an older version. `latestVersion` still reports what the feed offers.
test.each(['1.9.0', '1.8.99'])('%s is no update', async (version) => {
  await feed.publish(version);
  expect(await start().update()).toMatchObject({ available: false, latestVersion: version, downloadState: 'idle' });
  expect(stored()).toEqual([]);
});

test('a ready update survives a failed check or download, and a running download survives a check', async () => {
  const manifest = await feed.publish('2.0.0');
  let finish = () => {};
  feed.answers.set(
    manifest.file,
    (_, response) => (finish = () => void response.end(readFileSync(archiveOf(manifest)))),
  );
  const { updater, update } = start();
  await updater.checkForUpdates();
  // The check can resolve before the request for the archive arrives. Until the feed answers that
  // request, `finish` is an empty function and would end nothing.
  await expect.poll(() => feed.requests).toContain(manifest.file);
  // A second check that really asked the feed would now fail with 404. It must return early
  // because a download is running.
  rmSync(feed.manifestFile);
  expect(await updater.checkForUpdates()).toMatchObject({ downloadState: 'downloading' });
  finish();
  await update();

  const ready = {
    available: true,
    latestVersion: '2.0.0',
    downloadState: 'ready',
    error: expect.stringContaining('404'),
  };
  expect(await update()).toMatchObject(ready);
  // The manifest now offers 3.0.0, but its archive is missing. `#download` first sets
  // `latestVersion` to 3.0.0, then `#fail` offers the ready 2.0.0 again.
  rmSync(archiveOf(await feed.publish('3.0.0')));
  expect(await update()).toMatchObject(ready);
  updater.installUpdate();
  expect(startsNext()).toBe('2.0.0');
});

test("an earlier run's download is ready at once, if it is still the feed's archive", async () => {
  await feed.publish('2.0.0');
  await start().update();
  // This updater has nothing in memory and finds the complete folder on disk, so it skips the
  // download.
  expect(await start().updater.checkForUpdatesOnLaunch()).toEqual({ action: 'ready', version: '2.0.0' });

  // Same version number, other content. The stored folder no longer matches the manifest and must
  // be replaced.
  await feed.publish('2.0.0', { 'main.js': '// mended' });
  const { states, update } = start();
  await update();
  expect(states).toEqual(['downloading', 'ready']);
  expect(readFileSync(join(versions.folderOf('2.0.0'), 'app/main.js'), 'utf8')).toBe('// mended');
});

test('an update whose files are gone is not installed, and the application continues', async () => {
  await feed.publish('2.0.0');
  const { updater, states, quit, update } = start();
  await update();
  rmSync(versions.folderOf('2.0.0'), { recursive: true });
  expect(() => updater.installUpdate()).toThrow('no longer');
  // The state becomes 'installing' before `switchTo` throws, then 'error'. `quit` is not reached.
  expect([states.slice(-2), updater.isUpdating(), quit.mock.calls]).toEqual([['installing', 'error'], false, []]);
  rmSync(feed.manifestFile);
  // `#readyVersion` was reset before the throw. Otherwise this failed check would offer the lost
  // version as ready again.
  expect(await update()).toMatchObject({ downloadState: 'error' });
});

test.each([
  [null, /ソースから起動/],
  [releaseOf('1.9.0'), /配信元がありません/],
  [releaseOf('1.9.0', { url: 'http://example.invalid', publicKey: '' }), /https のアドレスではありません/],
])('a check explains why it cannot use a feed (%#)', async (release, error) => {
  const { updater, states } = start(release);
  expect(await updater.checkForUpdatesOnLaunch()).toEqual({ action: 'none' });
  // Without a feed the launch check stops before it changes any state. The third case has a feed,
  // so its check runs and reports an error.
  if (!release?.feed) expect(states).toEqual([]);
  expect(await updater.checkForUpdates()).toMatchObject({
    downloadState: 'error',
    error: expect.stringMatching(error),
  });
});
