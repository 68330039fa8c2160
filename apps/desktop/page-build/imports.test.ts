/*
 * Runs a real vite build of a tiny page for each import that a browser cannot load. The build must
 * stop with an error that names both the import and the file containing it.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { afterAll, expect, test } from 'vitest';
import { loadableImports } from './imports.ts';

const folder = mkdtempSync(join(tmpdir(), 'imports-'));
afterAll(() => rmSync(folder, { recursive: true }));

test.each(['no-such-package', 'node:fs', 'fs', 'https://example.com/x.js'])(
  'a page that imports "%s" is not built',
  async (name) => {
    writeFileSync(join(folder, 'index.html'), '<script type="module" src="./main.js"></script>');
    writeFileSync(join(folder, 'main.js'), `import * as all from '${name}'; console.log(all);`);
    const built = build({ configFile: false, root: folder, logLevel: 'silent', plugins: [loadableImports()] });
    await expect(built).rejects.toThrow(`cannot load "${name}", which is imported by ${join(folder, 'main.js')}`);
    // The import has to be refused before vite writes its output. The cases share one folder, so
    // output from an earlier case would also show up here.
    expect(existsSync(join(folder, 'dist'))).toBe(false);
  },
);
