import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build, type Plugin } from 'vite';
import type { Figure } from './figures.ts';

const onlyMainPage: Plugin = {
  name: 'only-main-page',
  options: (options) => ({ ...options, input: { main: resolve('apps/desktop/src/renderer/index.html') } }),
};

/** Measures how much the playground adds to the first load of a window that does not show it. */
export async function measurePlayground(): Promise<Figure[]> {
  const ours = await firstLoad([]);
  const bare = await firstLoad([onlyMainPage]);
  if (bare.hasPlayground) throw new Error('The build to compare with still has the playground');
  const basis = `${ours.files} files, against ${bare.files} of a build without the playground`;
  return [
    { name: 'script and style at the start', unit: 'KB', ours: ours.kilobytes, bare: bare.kilobytes, aim: 1.02, basis },
  ];
}

/** Returns the number and the size of the scripts and stylesheets that the main page loads first. */
async function firstLoad(plugins: Plugin[]) {
  const outDir = mkdtempSync(join(tmpdir(), 'pages-'));
  try {
    await build({
      configFile: 'apps/desktop/vite.config.ts',
      logLevel: 'error',
      plugins,
      build: { outDir, sourcemap: false },
    });
    const files = readFileSync(join(outDir, 'index.html'), 'utf8').match(/(?<=")[^"]+\.(?:js|css)(?=")/g) ?? [];
    const bytes = files.map((file) => statSync(join(outDir, file)).size).reduce((sum, size) => sum + size, 0);
    return { files: files.length, kilobytes: bytes / 1000, hasPlayground: existsSync(join(outDir, 'playground.html')) };
  } finally {
    rmSync(outDir, { recursive: true });
  }
}
