import { resolve } from 'node:path';
import { loadShellEnv } from './shell-env.ts';

// This comes first, because other modules read the environment when they load.
const shellEnvNotes = loadShellEnv();

// These paths become absolute, because agent runtimes and tool servers use them too, and run in other folders.
for (const name of ['TOLVAN_CONFIG_DIR', 'ZORVA_CONFIG_DIR']) {
  const folder = process.env[name];
  if (folder) process.env[name] = resolve(folder);
}

const { start } = await import('./start.ts');
await start(shellEnvNotes);
