import type { ToolProgram } from '@zorva-agent/shared/mcp';
import { build, type BuildOptions, type Metafile } from 'esbuild';
import { OUTSIDE_PACKAGES, UNUSED_PACKAGES } from './installed-packages.ts';

const common = {
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  external: [...OUTSIDE_PACKAGES.map(({ name }) => name), ...UNUSED_PACKAGES],
  // Defines `require`, because packages in the older module format use it to load the modules of Node.
  banner: {
    js: "import { createRequire as __requireFrom } from 'node:module'; const require = __requireFrom(import.meta.url);",
  },
  logLevel: 'warning',
  metafile: true,
} satisfies BuildOptions;

/** The source files of the programs that run in processes of their own. */
export const TOOL_PROGRAMS: Record<ToolProgram, string> = {
  'after-crash': 'packages/shared/src/agent/kept-runtime/after-crash.ts',
  'bridge-mcp-server': 'packages/bridge-mcp-server/src/index.ts',
  'office-reader': 'apps/desktop/src/main/attachments/office-reader.ts',
  'session-mcp-server': 'packages/session-mcp-server/src/index.ts',
  'sse-relay': 'packages/shared/src/agent/codex/sse-relay.ts',
};

/**
 * Bundles the main process and the tool programs. Shared modules, and modules that are loaded with `await import`, go
 * to separate files in the folder `chunks`. So a large package is loaded only when it is first used.
 */
export async function bundlePrograms(outdir: string, options: BuildOptions): Promise<Metafile | undefined> {
  const result = await build({
    ...common,
    entryPoints: { main: 'apps/desktop/src/main/index.ts', ...TOOL_PROGRAMS },
    outdir,
    splitting: true,
    chunkNames: 'chunks/[hash]',
    ...options,
  });
  return result.metafile;
}

/** Bundles a program into a single file, which shares no modules with others. */
export async function bundleAlone(entry: string, outfile: string, options: BuildOptions = {}): Promise<void> {
  await build({ ...common, entryPoints: [entry], outfile, ...options });
}
