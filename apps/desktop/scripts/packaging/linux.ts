/*
 * Lays out the file tree of a Debian package in the scratch folder and lets `dpkg-deb` pack it.
 * The staged release goes below `/opt`, next to a menu entry, a command in `usr/bin` and the
 * control file. The size summed up while linking the files ends up in the control file.
 */
import { link, mkdir, readdir, stat, symlink } from 'node:fs/promises';
import { dirname, join, posix, relative } from 'node:path';
import { DEFAULT_DEEPLINK_SCHEME, PRODUCT_NAME, PROGRAM_ID } from '@zorva-agent/shared/branding';
import { applicationEntry } from '@zorva-agent/shell';
import { type Job, put, run } from './steps.ts';

const INSTALLED = `/opt/${PROGRAM_ID}`;
const BROWSERS = ['chromium', 'google-chrome-stable', 'microsoft-edge-stable', 'brave-browser', 'chromium-browser'];

/** Creates a Debian package. It contains no scripts, so removing the package deletes only its own files. */
export async function wrapForLinux({ release, staged, scratch, compression }: Job, file: string): Promise<void> {
  const root = join(scratch, 'deb');
  // `join` puts the absolute path below `root`, giving `deb/opt/…`. The launcher and icon paths
  // leave `root` out, because they apply after installation.
  const size = await linkFiles(staged, join(root, INSTALLED));
  const launcher = posix.join(INSTALLED, PROGRAM_ID);
  const icon = posix.join(INSTALLED, 'app/resources/icon.png');
  const application = { id: PROGRAM_ID, name: PRODUCT_NAME, command: [launcher], icon, isListed: true };
  const entry = applicationEntry(application, DEFAULT_DEEPLINK_SCHEME);
  await put(join(root, `usr/share/applications/${PROGRAM_ID}.desktop`), entry);
  // Not recursive, so it relies on `usr` existing already through the menu entry written before
  // it.
  await mkdir(join(root, 'usr/bin'));
  // The link points to the installed launcher, so its target need not exist on the build machine.
  await symlink(launcher, join(root, 'usr/bin', PROGRAM_ID));

  // Debian calls x64 `amd64` and counts the installed size in KiB, so 1500 bytes become 2. One of
  // the browsers joined by `|` is enough to satisfy the dependency.
  const control = {
    Package: PROGRAM_ID,
    Version: release.version,
    Architecture: release.arch === 'x64' ? 'amd64' : release.arch,
    Maintainer: 'Tolvan',
    Section: 'devel',
    Priority: 'optional',
    'Installed-Size': Math.ceil(size / 1024),
    Depends: `${BROWSERS.join(' | ')}, xdg-utils`,
    Recommends: 'fonts-noto-color-emoji',
    Description: `${PRODUCT_NAME}, a desktop client for AI agents`,
  };
  const lines = Object.entries(control).map(([name, value]) => `${name}: ${value}\n`);
  await put(join(root, 'DEBIAN/control'), lines.join(''));
  // `--root-owner-group` records root as the owner of the files, whoever runs the build.
  await run('dpkg-deb', ['--root-owner-group', '-Zgzip', `-z${compression}`, '--build', root, file]);
}

/** Copies a folder by creating hard links, which takes almost no time or space. Returns the total size in bytes. */
async function linkFiles(from: string, to: string): Promise<number> {
  let size = 0;
  for (const entry of await readdir(from, { recursive: true, withFileTypes: true })) {
    // Folders are created only for the files in them, so empty ones are left out.
    if (entry.isDirectory()) continue;
    const file = join(entry.parentPath, entry.name);
    const twin = join(to, relative(from, file));
    await mkdir(dirname(twin), { recursive: true });
    // A hard link needs both paths on one file system and fails if the twin exists. Both names
    // share their content, so writing to one in place changes the other.
    await link(file, twin);
    size += (await stat(file)).size;
  }
  return size;
}
