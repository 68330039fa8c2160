import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { extract } from 'tar';
import { hashFile, Refusal, run } from './steps.ts';

const CACHE = 'node_modules/.cache/release';

interface PinnedPackage {
  name: string;
  version: string;
  /** The checksum in the format of the lock file. */
  integrity: string;
}

/**
 * Returns the folder of a package that is not in `node_modules`. Downloads the package with npm, and unpacks it only if
 * its checksum is correct.
 */
export async function fetchPackage({ name, version, integrity }: PinnedPackage, cache = CACHE): Promise<string> {
  const folder = resolve(cache, integrity.replaceAll(/\W/g, '').slice(0, 40));
  if (existsSync(folder)) return folder;
  await mkdir(cache, { recursive: true });
  const scratch = await mkdtemp(resolve(cache, 'fetching-'));
  try {
    console.log(`Fetching ${name} ${version}...`);
    await run('npm', ['pack', `${name}@${version}`, '--prefer-offline', '--loglevel=error'], {
      cwd: scratch,
      stdio: ['ignore', 'ignore', 'inherit'],
      shell: process.platform === 'win32', // On Windows, npm is a .cmd file, which needs a shell.
    });
    const file = join(scratch, (await readdir(scratch)).join());
    console.log('Verifying checksum...');
    const actual = `sha512-${await hashFile(file, 'sha512', 'base64')}`;
    if (actual !== integrity) throw new Refusal(`Checksum verification failed! Expected: ${integrity}, Got: ${actual}`);
    const unpacked = join(scratch, 'package');
    await mkdir(unpacked);
    await extract({ file, cwd: unpacked, strip: 1, strict: true, preserveOwner: false });
    await rename(unpacked, folder);
    return folder;
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}
