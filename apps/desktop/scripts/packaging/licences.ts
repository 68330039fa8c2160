import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Metafile } from 'esbuild';

const LICENCE_FILE = /^(licen[cs]e|copying|notice)/i;

export function findLicenceFiles(folder: string): string[] {
  const files = readdirSync(folder).filter((name) => LICENCE_FILE.test(name));
  // A package without such a file says there what holds for it and for what it has built in.
  return files.length === 0 && existsSync(join(folder, 'README.md')) ? ['README.md'] : files;
}

/** The folders of the installed packages that a bundle has code of. */
export function findBundledPackages(metafile: Metafile | undefined): string[] {
  const folders = Object.keys(metafile?.inputs ?? {}).map(
    (file) => /^.*node_modules\/(@[^/]+\/)?[^/]+/.exec(file)?.[0],
  );
  return [...new Set(folders)].filter((folder) => folder !== undefined);
}

/**
 * What the page build's own list leaves unsaid: it knows nothing of what a stylesheet or a worker imports, and does not
 * tell where a source can be had, as the licence of elkjs demands.
 */
export function findPageExtras(): string[] {
  const fonts = readdirSync('node_modules/@fontsource-variable').map((name) => `@fontsource-variable/${name}`);
  return [...fonts, 'tailwindcss', 'elkjs'].map((name) => join('node_modules', name));
}

/** One text with the name, the source, the licence's name and the licence's own words of each package. */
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
