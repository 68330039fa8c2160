import { resolve } from 'node:path';
import { loadShellEnv } from './shell-env.ts';

// First of all: other modules read the environment as they load.
const shellEnvNotes = loadShellEnv();

// Agent runtimes and tool servers find the application's files by these variables, and run in other folders.
for (const name of ['TOLVAN_CONFIG_DIR', 'ZORVA_CONFIG_DIR']) {
  const folder = process.env[name];
  if (folder) process.env[name] = resolve(folder);
}

const { start } = await import('./start.ts');
await start(shellEnvNotes);
