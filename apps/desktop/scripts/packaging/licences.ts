import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Metafile } from 'esbuild';

const LICENCE_FILE = /^(licen[cs]e|copying|notice)/i;

export function findLicenceFiles(folder: string): string[] {
  const files = readdirSync(folder).filter((name) => LICENCE_FILE.test(name));
  // If there is no licence file, the readme states the licences of the package and of the code that it includes.
  return files.length === 0 && existsSync(join(folder, 'README.md')) ? ['README.md'] : files;
}

/** Returns the folders of the installed packages whose code is part of the bundle. */
export function findBundledPackages(metafile: Metafile | undefined): string[] {
  const folders = Object.keys(metafile?.inputs ?? {}).map(
    (file) => /^.*node_modules\/(@[^/]+\/)?[^/]+/.exec(file)?.[0],
  );
  return [...new Set(folders)].filter((folder) => folder !== undefined);
}

/**
 * Returns packages that are missing or incomplete in the licence list of the page build. The list does not include
 * packages that a stylesheet or a worker imports. It also lacks the address of the source code of elkjs, which the
 * licence of elkjs requires.
 */
export function findPageExtras(): string[] {
  const fonts = readdirSync('node_modules/@fontsource-variable').map((name) => `@fontsource-variable/${name}`);
  return [...fonts, 'tailwindcss', 'elkjs'].map((name) => join('node_modules', name));
}

/** Returns a text with the name, the source address and the full licence of each package. */
export function describeLicences(folders: string[]): string {
  const sections = folders.map((folder) => {
    const description = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const { name, version, license = 'see below', repository } = description;
    const files = findLicenceFiles(folder);
    return [
      `## ${name} ${version} (${license})`,
      ...(repository ? [`Source: ${repository.url ?? repository}`] : []),
      ...(files.some((file) => LICENCE_FILE.test(file)) ? [] : ['This package brings no licence file of its own.']),
      ...files.map((file) => readFileSync(join(folder, file), 'utf8').trim()),
    ].join('\n\n');
  });
  return `# Licenses\n\n${sections.sort().join('\n\n')}\n`;
}
