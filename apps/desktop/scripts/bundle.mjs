import { basename, dirname, extname } from 'node:path';
import { build } from 'esbuild';

/** Our own packages are TypeScript sources and belong into a bundle; installed ones stay outside, as Node finds them. */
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
 * What the entry imports later (`await import`) comes into files of its own, in the folder `chunks` beside the outfile.
 *
 * @param {string} entry
 * @param {string} outfile
 */
export async function bundleForNode(entry, outfile) {
  const extension = extname(outfile);
  await build({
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
  });
}
