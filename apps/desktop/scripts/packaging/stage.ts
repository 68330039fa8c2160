import { chmod, cp, readdir, rename, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { clientSettings } from '@zorva-agent/shared/auth/client-settings';
import type { Plugin } from 'vite';
import { type Release, releasePaths } from '../../src/main/updates/release.ts';
import { appFolder, bundlePageScripts, INTERCEPTOR_ENTRY } from '../build.ts';
import { copyAssets } from '../copy-assets.ts';
import { bundleAlone, bundlePrograms } from '../programs.ts';
import { describeLicences, findBundledPackages, findPageExtras } from './licences.ts';
import { fetchNode } from './node.ts';
import type { Platform } from './platforms.ts';
import { shipPackages } from './shipped-packages.ts';
import { type Environment, put, requirePath } from './steps.ts';

/** The variables that the sign-ins to other services need. No other variables are built into a release. */
const SIGN_IN_SETTINGS = [...Object.keys(clientSettings), 'TOLVAN_CLAUDE_SIGN_IN'];

/** Builds the complete release in this folder. Does not reuse the files of the everyday build. */
export async function stageRelease(
  folder: string,
  release: Release,
  platform: Platform,
  env: Environment,
): Promise<void> {
  const { app, node, description } = releasePaths(folder, release.platform);
  const licences = join(app, 'licenses');

  const runtime = await fetchNode(release);
  await cp(runtime.program, node);
  await chmod(node, 0o755);
  await cp(runtime.licence, join(licences, 'node.md'));
  console.log('Copying SDK...');
  const shipped = await shipPackages(release, join(app, 'node_modules'));

  console.log('Building the application...');
  const settings = SIGN_IN_SETTINGS.flatMap((name) =>
    env[name] ? [[`process.env.${name}`, JSON.stringify(env[name])]] : [],
  );
  const bundled = findBundledPackages(await bundlePrograms(app, { define: Object.fromEntries(settings) }));
  await bundleAlone(requirePath(INTERCEPTOR_ENTRY, 'Interceptor'), join(app, 'interceptor.js'));
  await bundleAlone(`${appFolder}/src/main/updates/launch.ts`, join(app, 'launch.js'));
  await bundlePageScripts(app);
  await buildPages(join(app, 'renderer'), join(licences, 'pages.md'));
  copyAssets(appFolder, app);

  await put(join(licences, 'programs.md'), describeLicences([...shipped, ...bundled]));
  await put(join(licences, 'page-extras.md'), describeLicences(findPageExtras()));
  await put(join(app, 'package.json'), '{ "type": "module" }\n');
  await put(description, `${JSON.stringify(release, null, 2)}\n`);
  await platform.writeLauncher(folder);
  await openToAll(folder);
}

async function buildPages(outDir: string, licenceFile: string): Promise<void> {
  const withoutPlayground: Plugin = {
    name: 'without-playground',
    config(config) {
      Object.assign(config.build?.rolldownOptions ?? {}, {
        input: { main: resolve(appFolder, 'src/renderer/index.html') },
      });
    },
  };
  // NODE_ENV decides which version of React is bundled, so this replaces the caller's value.
  process.env.NODE_ENV = 'production';
  const { build } = await import('vite');
  await build({
    configFile: `${appFolder}/vite.config.ts`,
    logLevel: 'error',
    plugins: [withoutPlayground],
    build: { outDir, sourcemap: false, reportCompressedSize: false, license: { fileName: 'licenses.md' } },
  });
  requirePath(join(outDir, 'index.html'), 'The page');
  await rename(join(outDir, 'licenses.md'), licenceFile);
}

/**
 * Sets the modes of all files and folders, because the modes on the build machine may differ. Everybody may read a
 * release, and only its owner may change it.
 */
async function openToAll(folder: string): Promise<void> {
  for (const name of ['.', ...(await readdir(folder, { recursive: true }))]) {
    const path = join(folder, name);
    await chmod(path, (await stat(path)).mode & 0o100 ? 0o755 : 0o644);
  }
}
