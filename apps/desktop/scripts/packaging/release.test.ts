import { execFile, execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { getAppVersion } from '@zorva-agent/shared/version';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { parseManifest } from '../../src/main/updates/manifest.ts';
import { startFeed, type TestFeed, writeTinyRelease } from '../../src/main/updates/test-releases.ts';
import { afterPack } from './after-pack.ts';
import { describeLicences, findPageExtras } from './licences.ts';
import { loadEnvironment, parseOptions } from './options.ts';
import { fetchPackage } from './registry.ts';
import { makeRelease } from './release.ts';
import { type Environment, hasTool, put } from './steps.ts';

// These tests use tiny releases. e2e/release.test.ts packs a complete one.

const nameOf = (target: string) => `Tolvan-Rudozivori-${getAppVersion()}-${target}`;
const MAC = nameOf('darwin-arm64');

let feed: TestFeed;
let output: string;
let printed: string[];

beforeEach(async () => {
  feed = await startFeed();
  output = join(feed.scratch, 'output');
  printed = [];
  vi.spyOn(console, 'log').mockImplementation((text: string) => void printed.push(...text.split('\n')));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  feed.close();
});

async function release(line: string, env: Environment = {}): Promise<void> {
  const options = parseOptions(line.split(' '));
  if (!options) throw new Error('That asks for the usage');
  await makeRelease(options, { ...feed.env, TOLVAN_RELEASE_DIR: output, ...env }, async (folder, release, platform) => {
    await writeTinyRelease(folder, release, { 'launch.js': 'console.log("started")' });
    await platform.writeLauncher(folder);
  });
}

/** Lets the feed's server accept uploads of these files, if the upload is signed with "key-id". */
function openStore(names: string[]): Environment {
  for (const name of names) {
    feed.answers.set(name, async (request, response) => {
      const isSigned = /^AWS4-HMAC-SHA256 Credential=key-id\/.*\/s3\//.test(request.headers.authorization ?? '');
      if (!isSigned || !request.headers['content-length']) return void response.writeHead(403).end();
      writeFileSync(join(feed.folder, name), await buffer(request));
      feed.answers.delete(name);
      response.end();
    });
  }
  return {
    S3_VERSIONS_BUCKET_ENDPOINT: feed.address.url,
    S3_VERSIONS_BUCKET_ACCESS_KEY_ID: 'key-id',
    S3_VERSIONS_BUCKET_SECRET_ACCESS_KEY: 'secret',
  };
}

test.each<[string, Environment, string | RegExp]>([
  ['mac --fast', {}, 'Unknown option: --fast\nRun with --help for usage'],
  ['win arm64', {}, 'no arm64 release for win'],
  ['mac', { TOLVAN_UPDATE_URL: 'http://example.invalid' }, 'must be an https address'],
  ['mac', { TOLVAN_UPDATE_URL: 'https://me:secret@example.invalid' }, 'without a login'],
  ['mac', { TOLVAN_UPDATE_URL: 'https://example.invalid/feed?key=1' }, 'or a query'],
  ['mac', { TOLVAN_UPDATE_URL: '', TOLVAN_UPDATE_PUBLIC_KEY: '' }, 'A signed release needs'],
  ['mac', { TOLVAN_UPDATE_PUBLIC_KEY: '' }, 'Set both'],
  ['mac', { TOLVAN_UPDATE_PUBLIC_KEY: 'abcd' }, 'no Ed25519 key'],
  ['mac', { TOLVAN_UPDATE_PRIVATE_KEY_FILE: '/nowhere' }, 'ERROR: Private key not found at /nowhere'],
  ['mac', { APPLE_APP_SPECIFIC_PASSWORD: 'secret' }, 'needs APPLE_KEYCHAIN_PROFILE'],
  ['win', {}, /makensis not found\. Install NSIS/],
])('"%s" with %j is refused before anything is built', async (line, env, text) => {
  vi.stubEnv('PATH', feed.scratch);
  await expect(release(line, env)).rejects.toThrow(text);
  expect(existsSync(output)).toBe(false);
});

test('the variables of .env are read, but not visible to other tools', () => {
  writeFileSync(join(feed.scratch, '.env'), 'ONLY_HERE="a b"');
  expect([loadEnvironment(join(feed.scratch, '.env')).ONLY_HERE, process.env.ONLY_HERE]).toEqual(['a b', undefined]);
});

test('the licences of the fonts are included, and a package lists its source address, even without a licence text', async () => {
  expect(describeLicences(findPageExtras())).toMatch(
    /## @fontsource-variable\/noto-sans-jp[^]*OPEN FONT LICENSE[^]*## elkjs.*\n\nSource: \S+elkjs/,
  );
  await put(
    join(output, 'package.json'),
    '{"name": "bare", "version": "1.0.0", "license": "MIT", "repository": "a/b"}',
  );
  expect(describeLicences([output])).toContain('## bare 1.0.0 (MIT)\n\nSource: a/b\n\nThis package brings no');
});

test('a package with a wrong checksum is not unpacked', async () => {
  const [folder, cache] = [join(feed.scratch, 'package'), join(feed.scratch, 'cache')];
  await put(join(folder, 'package.json'), '{"name": "runtime", "version": "1.0.0"}');
  const fetching = fetchPackage({ name: 'runtime', version: `file:${folder}`, integrity: 'sha512-other' }, cache);
  await expect(fetching).rejects.toThrow('Checksum verification failed! Expected: sha512-other, Got: sha512-');
  expect(readdirSync(cache)).toEqual([]);
});

describe.runIf(process.platform === 'linux')('built on Linux', () => {
  const files = [
    `${MAC}.tar.gz`,
    `${MAC}.app.tar.gz`,
    'install-app-darwin-arm64.sh',
    `${MAC}.json`,
    'manifest-darwin-arm64.json',
  ];

  test('the manifest is uploaded last, and the script installs only the file that the manifest names', async () => {
    await release('mac --upload --latest --script', openStore(files));
    expect(feed.requests).toEqual(files);
    const [archive = '', , script = '', , manifest = ''] = files.map((name) => join(feed.folder, name));
    expect(parseManifest(readFileSync(manifest, 'utf8'), feed.address.publicKey)).toMatchObject({ file: files[0] });
    if (!hasTool('curl') && !hasTool('wget')) return;

    const home = join(feed.scratch, 'a home');
    const run = (...[program = '', ...args]: string[]) =>
      promisify(execFile)(program, args, { env: { PATH: process.env.PATH, HOME: home } });
    await run('sh', script);
    writeFileSync(archive, 'other');
    await expect(run('sh', script)).rejects.toThrow('checksum of the download is wrong');
    expect(await run(join(home, '.local/bin/tolvan-agents'))).toMatchObject({ stdout: 'started\n' });
    expect(readdirSync(join(home, '.local/share'))).toEqual(['tolvan-agents']);
  });

  test('the feed offers the new release only with --upload and --latest, and only if every upload succeeds', async () => {
    await release('mac --latest', openStore(files));
    expect(feed.requests).toEqual([]);
    await expect(release('mac --upload')).rejects.toThrow(/^ERROR: Missing S3 credentials[^]*export them directly\.$/);
    expect(readdirSync(output)).toEqual([`${MAC}.app.tar.gz`, `${MAC}.tar.gz`, 'manifest-darwin-arm64.json']);
    const refused = { ...openStore(files), S3_VERSIONS_BUCKET_ACCESS_KEY_ID: 'other' };
    await expect(release('mac --upload --latest', refused)).rejects.toThrow('the store answers 403');
    const unsigned = { ...openStore(files), TOLVAN_UPDATE_PRIVATE_KEY_FILE: '' };
    await expect(release('mac --upload --latest', unsigned)).rejects.toThrow('--latest needs');
    await release('mac --upload', openStore(files));
    expect(readdirSync(feed.folder)).toEqual([`${MAC}.app.tar.gz`, `${MAC}.json`, `${MAC}.tar.gz`]);

    execFileSync('tar', ['-xzf', join(output, `${MAC}.app.tar.gz`), '-C', output]);
    const contents = join(output, 'Tolvan Rudozivori.app/Contents');
    expect(readFileSync(join(contents, 'Info.plist'), 'utf8')).toContain('<string>tolvanrudozivori</string>');
    expect(execFileSync(join(contents, 'Resources/release/tolvan-agents'), { encoding: 'utf8' })).toBe('started\n');
  });

  test.skipIf(!hasTool('dpkg-deb'))(
    'the Debian package adds a menu entry and handles links (needs dpkg-deb)',
    async () => {
      process.umask(0o077); // The person who creates the release may use such a mask.
      await release('linux arm64');
      const file = join(output, `${nameOf('linux-arm64')}.deb`);
      const fields = execFileSync('dpkg-deb', ['--field', file], { encoding: 'utf8' });
      expect(fields).toMatch(/Architecture: arm64[^]*Depends: chromium \|.*, xdg-utils/);
      execFileSync('dpkg-deb', ['--extract', file, output]);
      const entry = readFileSync(join(output, 'usr/share/applications/tolvan-agents.desktop'), 'utf8');
      expect(entry).toMatch(/Exec=\/opt\/tolvan-agents\/tolvan-agents %u[^]*x-scheme-handler\/tolvanrudozivori/);
      expect(entry).not.toContain('NoDisplay');
      expect(execFileSync(join(output, 'opt/tolvan-agents/tolvan-agents'), { encoding: 'utf8' })).toBe('started\n');
    },
  );

  test.skipIf(!hasTool('makensis'))('the Windows launcher and installer compile (needs makensis)', async () => {
    await release('win');
    const name = nameOf('win32-x64');
    expect(readFileSync(join(output, `${name}.exe`), 'latin1')).toMatch(/^MZ[^]*"asInvoker"/);
    expect(execFileSync('tar', ['-tzf', join(output, `${name}.tar.gz`)], { encoding: 'utf8' })).toContain(
      '/tolvan-agents.exe',
    );
  });

  test('afterPack signs with or without the icon catalogue, and never fails', async () => {
    const context = { platform: 'darwin', outputFolder: output, projectFolder: feed.scratch };
    const lines = async (platform = 'darwin') => {
      printed = [];
      await afterPack({ ...context, platform });
      return printed.join('\n');
    };
    vi.stubEnv('PATH', feed.scratch);
    await put(join(feed.scratch, 'codesign'), '#!/bin/sh\n[ "$*" != "${*#--deep --force --sign - /}" ]\n', 0o755);
    expect(await lines('linux')).toBe('Skipping Liquid Glass icon (not macOS)');
    expect(await lines()).toMatch(/Assets.car not found[^]*fallback[^]*signing complete$/);
    await put(join(feed.scratch, 'resources/Assets.car'), 'catalogue');
    expect(await lines()).toMatch(/Could not copy[^]*fallback[^]*signing complete$/);
    mkdirSync(join(output, 'Tolvan Rudozivori.app/Contents/Resources'), { recursive: true });
    rmSync(join(feed.scratch, 'codesign'));
    expect(await lines()).toMatch(/icon copied[^]*Ad-hoc signing failed/);
  });
});
