import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pageScriptOptions } from '@zorva-agent/shell/page-script-options';
import { build as bundle } from 'esbuild';
import { copyAssets } from './copy-assets.ts';
import { bundleAlone, bundlePrograms } from './programs.ts';

export const appFolder = 'apps/desktop';
export const INTERCEPTOR_ENTRY = 'packages/shared/src/agent/interceptor/preload.ts';

interface Step {
  name: string;
  /** The files and folders that this step uses. If none of them has changed, the step is skipped. */
  sources: string[];
  run(): Promise<void>;
}

const packages = ['packages', 'package-lock.json', 'tsconfig.base.json', `${appFolder}/src/shared`];
const bundling = [`${appFolder}/scripts/programs.ts`, `${appFolder}/scripts/installed-packages.ts`];

const mainProcess: Step = {
  name: 'main process',
  sources: [...packages, `${appFolder}/src/main`, ...bundling],
  async run() {
    rmSync(`${appFolder}/dist/chunks`, { recursive: true, force: true });
    await bundlePrograms(`${appFolder}/dist`, { sourcemap: true, sourcesContent: false });
  },
};

/** Bundled separately, because it runs inside the Claude runtime, where our other modules are not available. */
const interceptor: Step = {
  name: 'interceptor',
  sources: [...packages, ...bundling],
  run: () => bundleAlone(INTERCEPTOR_ENTRY, `${appFolder}/dist/interceptor.js`, { sourcemap: true }),
};

const bridge: Step = {
  name: 'bridge',
  sources: [...packages, `${appFolder}/src/bridge`],
  run: () => bundlePageScripts(`${appFolder}/dist`),
};

const pages: Step = {
  name: 'pages',
  sources: [...packages, `${appFolder}/src/renderer`, `${appFolder}/vite.config.ts`, `${appFolder}/page-build`],
  async run() {
    const { build } = await import('vite');
    const { NODE_ENV } = process.env;
    // With another value, such as "test", the pages would get the slower development version of React.
    process.env.NODE_ENV = 'production';
    await build({ configFile: `${appFolder}/vite.config.ts`, logLevel: 'warn' });
    if (NODE_ENV) process.env.NODE_ENV = NODE_ENV;
    else delete process.env.NODE_ENV;
  },
};

const assets: Step = {
  name: 'assets',
  sources: [`${appFolder}/resources`, 'packages/shared/src/agent'],
  run: async () => copyAssets(appFolder),
};

/**
 * Builds everything that has changed since the last build. In development, set `withPages` to false, because the pages
 * come from the development server.
 */
export async function buildApplication({ withPages = true } = {}): Promise<void> {
  const steps = [mainProcess, interceptor, bridge, assets];
  for (const step of withPages ? [...steps, pages] : steps) {
    const mark = `${appFolder}/dist/.built/${step.name}`;
    const state = stateOf(step.sources);
    if (readMark(mark) === state) continue;
    const start = Date.now();
    await step.run();
    mkdirSync(`${appFolder}/dist/.built`, { recursive: true });
    writeFileSync(mark, state);
    console.log(`Built ${step.name} in ${((Date.now() - start) / 1000).toFixed(1)} s`);
  }
}

/** Bundles the two scripts that run in every page before its own scripts. */
export async function bundlePageScripts(outdir: string): Promise<void> {
  const entryPoints = { 'page-link': 'packages/shell/src/page/index.ts', bridge: `${appFolder}/src/bridge/index.ts` };
  await bundle({ ...pageScriptOptions, entryPoints, outdir });
}

function readMark(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null; // This step has never been built.
  }
}

/** Returns a text that changes whenever a file is added, removed or written. */
function stateOf(sources: string[]): string {
  const hash = createHash('sha256');
  const add = (path: string): void => {
    const file = statSync(path, { throwIfNoEntry: false });
    if (!file?.isDirectory()) return void hash.update(`${path} ${file?.size} ${file?.mtimeMs}\n`);
    for (const name of readdirSync(path).sort()) if (name !== 'node_modules') add(join(path, name));
  };
  sources.forEach(add);
  return hash.digest('hex');
}
