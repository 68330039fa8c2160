import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { basename, dirname, extname } from 'node:path';
import { build } from 'esbuild';

/**
 * Bundles only our own packages, because they consist of TypeScript sources. All other packages are loaded by Node when
 * the program runs.
 */
const ownPackagesOnly = {
  name: 'own-packages-only',
  /** @param {import('esbuild').PluginBuild} bundler */
  setup(bundler) {
    bundler.onResolve({ filter: /^[^./]/ }, ({ path, kind }) =>
      kind === 'entry-point' || path.startsWith('@zorva-agent/') ? undefined : { path, external: true },
    );
  },
};

/**
 * Bundles a program for Node. Modules that it loads later with `await import` go to separate files in the folder
 * `chunks`.
 *
 * @param {string} entry
 * @param {string} outfile
 */
export async function bundleForNode(entry, outfile) {
  const extension = extname(outfile);
  const { outputFiles } = await build({
    entryPoints: [{ in: entry, out: basename(outfile, extension) }],
    outdir: dirname(outfile),
    outExtension: { '.js': extension },
    bundle: true,
    splitting: true,
    chunkNames: 'chunks/[hash]',
    platform: 'node',
    target: 'node20',
    format: 'esm',
    sourcemap: true,
    logLevel: 'warning',
    plugins: [ownPackagesOnly],
    write: false,
  });
  // Each file is replaced at once. Another process that starts the same program would otherwise read half of it.
  for (const { path, contents } of outputFiles) {
    const temporary = `${path}.${process.pid}`;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(temporary, contents);
    renameSync(temporary, path);
  }
}
