import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Metafile } from 'esbuild';

export function findLicenceFiles(folder: string): string[] {
  const files = readdirSync(folder).filter((name) => /^(licen[cs]e|copying|notice)/i.test(name));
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

/** One text with the name, the licence's name and the licence's own words of each package. */
export function describeLicences(folders: string[]): string {
  const sections = folders.map((folder) => {
    const { name, version, license = 'see below' } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const texts = findLicenceFiles(folder).map((file) => readFileSync(join(folder, file), 'utf8').trim());
    return [`## ${name} ${version} (${license})`, ...texts].join('\n\n');
  });
  return `# Licenses\n\n${sections.sort().join('\n\n')}\n`;
}
