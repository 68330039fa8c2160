import { existsSync, readFileSync } from 'node:fs';
import { chmod, cp } from 'node:fs/promises';
import { join } from 'node:path';
import { isForThisMachine, type Target } from '../../src/main/updates/release.ts';
import { OUTSIDE_PACKAGES, type OutsidePackage, programPackages } from '../installed-packages.ts';
import { findLicenceFiles } from './licences.ts';
import { fetchPackage } from './registry.ts';
import { requirePath } from './steps.ts';

const HINT = "Install the dependencies at the repository root first: run 'npm ci' there.";

interface LockedPackage {
  /** The package's real name, if the package is installed under another name. */
  name?: string;
  version: string;
  integrity: string;
  os?: string[];
  cpu?: string[];
  libc?: string[];
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
}

/**
 * A release needs some packages as separate folders. Copies these packages into the `node_modules` folder of the
 * release, in the versions of the lock file. Returns the new folders.
 */
export async function shipPackages(target: Target, modules: string): Promise<string[]> {
  const lock: Record<string, LockedPackage> = JSON.parse(readFileSync('package-lock.json', 'utf8')).packages;
  const locked = (name: string) => {
    const entry = lock[`node_modules/${name}`];
    if (!entry) throw new Error(`The lock file does not have ${name}`);
    return entry;
  };
  const fetchLocked = (name: string) => fetchPackage({ name, ...locked(name) });
  const folderOf = async (name: string) => {
    const installed = join('node_modules', name);
    return locked(name).os && !existsSync(installed) ? fetchLocked(name) : requirePath(installed, name, HINT);
  };

  const shipped = new Set<string>();
  const ship = async ({ name, files, withDependencies }: OutsidePackage): Promise<void> => {
    const to = join(modules, name);
    if (shipped.has(to)) return;
    shipped.add(to);
    const from = await folderOf(name);
    for (const file of files ? ['package.json', ...findLicenceFiles(from), ...files(target)] : ['.']) {
      await cp(requirePath(join(from, file), `A part of ${name}`, HINT), join(to, file), { recursive: true });
    }
    if (!withDependencies) return;
    const { dependencies, optionalDependencies } = locked(name);
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) {
      if (fits(locked(needed), target)) await ship({ name: needed, withDependencies });
    }
  };
  for (const outside of [...OUTSIDE_PACKAGES, ...programPackages(target)]) await ship(outside);

  // The program of bun has this path on every platform. For this machine, the install script of bun has already put the
  // program there. For another target, the program comes from a separate package.
  const bun = join('bun', 'bin', 'bun.exe');
  const program = isForThisMachine(target)
    ? join('node_modules', bun)
    : join(await fetchLocked(bunPackage(target)), 'bin', target.platform === 'win32' ? 'bun.exe' : 'bun');
  await cp(requirePath(program, 'The script runtime', HINT), join(modules, bun));
  await chmod(join(modules, bun), 0o755);
  return [...shipped];
}

function fits({ os, cpu, libc }: LockedPackage, { platform, arch }: Target): boolean {
  return (os?.includes(platform) ?? true) && (cpu?.includes(arch) ?? true) && (libc?.includes('glibc') ?? true);
}

function bunPackage({ platform, arch }: Target): string {
  return `@oven/bun-${platform === 'win32' ? 'windows' : platform}-${arch === 'arm64' ? 'aarch64' : arch}`;
}
