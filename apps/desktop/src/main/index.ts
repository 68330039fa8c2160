import { resolve } from 'node:path';
import { loadShellEnv } from './shell-env.ts';

// Reads the environment of the user's login shell before the other modules are loaded, because these modules read
// environment variables as soon as they are loaded.
const shellEnvNotes = loadShellEnv();

// Makes these paths absolute, because agent runtimes and tool servers read them too, and run in other folders.
for (const name of ['TOLVAN_CONFIG_DIR', 'ZORVA_CONFIG_DIR']) {
  const folder = process.env[name];
  if (folder) process.env[name] = resolve(folder);
}

const { start } = await import('./start.ts');
await start(shellEnvNotes);
