// Starts every npm script of the repository: `run.mjs NAME ARGUMENTS` runs scripts/NAME.ts. Uses only modules of Node,
// so that it also works in a fresh checkout. Installs the packages whenever package-lock.json has changed.
import { spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { fileURLToPath, pathToFileURL } from 'node:url';

const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Node 20.19 or newer is needed; this is ${process.version}.`);
  process.exit(1);
}

process.chdir(fileURLToPath(new URL('..', import.meta.url)));
installPackages();

const name = process.argv[2] ?? '';
const { bundleForNode } = await import('../apps/desktop/scripts/bundle.mjs');
const script = `node_modules/.cache/scripts/${name}.mjs`;
await bundleForNode(`scripts/${name}.ts`, script);
process.setSourceMapsEnabled(true);
process.argv.splice(1, 2, script);
await import(pathToFileURL(script).href);

function installPackages() {
  // npm writes node_modules/.package-lock.json after each installation. If package-lock.json is newer, it has changed
  // since then.
  const installed = statSync('node_modules/.package-lock.json', { throwIfNoEntry: false });
  if (installed && installed.mtimeMs >= statSync('package-lock.json').mtimeMs) return;
  console.log('Installing packages …');
  const npm = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32', // On Windows, npm is a .cmd file, which needs a shell.
  });
  if (npm.status !== 0) process.exit(npm.status ?? 1);
}
