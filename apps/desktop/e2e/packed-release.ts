import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { parseManifest } from '../src/main/updates/manifest.ts';
import { releasePaths } from '../src/main/updates/release.ts';
import type { TestFeed } from '../src/main/updates/test-releases.ts';

export const OLDER_VERSION = '0.0.1';

const run = promisify(execFile);

/** Packs the real release for this Linux machine into the feed's folder. Returns the path of the archive. */
export async function packRelease(feed: TestFeed, env: NodeJS.ProcessEnv = {}): Promise<string> {
  await run(process.execPath, ['scripts/run.mjs', 'release', process.arch], {
    env: { ...process.env, ...feed.env, ...env },
  });
  const { file } = parseManifest(readFileSync(feed.manifestFile, 'utf8'), feed.address.publicKey);
  rmSync(join(feed.folder, file.replace(/\.tar\.gz$/, '.deb')));
  return join(feed.folder, file);
}

/**
 * Unpacks the archive as a person would, and gives it an older version number, so that the feed offers an update for
 * it.
 */
export async function installAsOlder(archive: string, folder: string): Promise<void> {
  mkdirSync(folder);
  await run('tar', ['-xzf', archive, '-C', folder, '--strip-components=1']);
  const { description } = releasePaths(folder);
  writeFileSync(
    description,
    JSON.stringify({ ...JSON.parse(readFileSync(description, 'utf8')), version: OLDER_VERSION }),
  );
}
