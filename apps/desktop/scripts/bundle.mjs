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
 * @param {string} entry
 * @param {string} outfile
 */
export async function bundleForNode(entry, outfile) {
  await build({
    entryPoints: [entry],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    sourcemap: true,
    logLevel: 'warning',
    plugins: [ownPackagesOnly],
  });
}
