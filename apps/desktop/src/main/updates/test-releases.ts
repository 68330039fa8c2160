import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';
import { writeShellLauncher } from '../../../scripts/packaging/shell-scripts.ts';
import { describeArchive } from '../../../scripts/packaging/signing.ts';
import { packFolder, put, shellWord } from '../../../scripts/packaging/steps.ts';
import { formatManifest, type Manifest, manifestName } from './manifest.ts';
import { type Feed, type Release, releasePaths } from './release.ts';

// For tests and benchmarks: a web folder with updates on this computer, and releases of a few kilobytes.

export type TestFeed = Awaited<ReturnType<typeof startFeed>>;

export function makeKeys() {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  return { privateKey, publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64') };
}

export async function startFeed() {
  const scratch = mkdtempSync(join(tmpdir(), 'feed-'));
  const folder = join(scratch, 'files');
  mkdirSync(folder);
  const { privateKey, publicKey } = makeKeys();
  const privateKeyFile = join(scratch, 'key.pem');
  writeFileSync(privateKeyFile, privateKey.export({ format: 'pem', type: 'pkcs8' }));

  const serveFile: RequestListener = ({ url = '' }, response) => {
    const file = join(folder, basename(url));
    if (existsSync(file)) createReadStream(file).pipe(response);
    else response.writeHead(404).end();
  };
  const server = createServer((request, response) => {
    const name = basename(request.url ?? '');
    feed.requests.push(name);
    (feed.answers.get(name) ?? serveFile)(request, response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address: Feed = { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed`, publicKey };

  const feed = {
    address,
    privateKey,
    /** The files that the feed serves. */
    folder,
    /** A folder for a test's other files. It is removed with the feed. */
    scratch,
    manifestFile: join(folder, manifestName(process)),
    /** The environment variables for the command that builds a release. They make it write the release into this feed. */
    env: {
      TOLVAN_UPDATE_URL: address.url,
      TOLVAN_UPDATE_PUBLIC_KEY: publicKey,
      TOLVAN_UPDATE_PRIVATE_KEY_FILE: privateKeyFile,
      TOLVAN_RELEASE_DIR: folder,
    },
    /** The names of the requested files. */
    requests: [] as string[],
    /** Request handlers by file name. They answer the requests for these files instead of the feed. */
    answers: new Map<string, RequestListener>(),
    /** Creates a tiny release and makes it the newest one of the feed. */
    async publish(version: string, files?: Record<string, string>, fields?: Partial<Release>): Promise<Manifest> {
      const release = { ...releaseOf(version, address), ...fields };
      const staged = mkdtempSync(join(scratch, 'staged-'));
      const archive = join(folder, `${version}.tar.gz`);
      await writeTinyRelease(staged, release, files);
      await packFolder(staged, archive, 6);
      const manifest = { ...(await describeArchive(archive, release)), version };
      writeFileSync(feed.manifestFile, formatManifest(manifest, privateKey));
      return manifest;
    },
    async close() {
      server.close().closeAllConnections();
      await removeTestFolder(scratch);
    },
  };
  return feed;
}

export function releaseOf(version: string, feed?: Feed): Release {
  return { version, platform: process.platform, arch: process.arch, node: process.versions.node, feed };
}

/**
 * Writes a tiny release into the folder. `files` are added to its folder `app`. Its Node program is the one that runs
 * the tests.
 */
export async function writeTinyRelease(
  folder: string,
  release: Release,
  files: Record<string, string> = {},
): Promise<void> {
  const { app, node } = releasePaths(folder, release.platform);
  await put(node, `#!/bin/sh\nexec ${shellWord(process.execPath)} "$@"\n`, 0o755);
  const all = { 'release.json': JSON.stringify(release), 'package.json': '{"type":"module"}', 'main.js': '', ...files };
  for (const [name, content] of Object.entries(all)) await put(join(app, name), content);
  await writeShellLauncher(folder);
}
