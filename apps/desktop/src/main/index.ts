import { resolve } from 'node:path';
import { loadShellEnv } from './shell-env.ts';

// This runs before the other imports, because those modules read the environment when they are loaded.
const shellEnvNotes = loadShellEnv();

// Makes these paths absolute, because agent runtimes and tool servers read them too, and run in other folders.
for (const name of ['TOLVAN_CONFIG_DIR', 'ZORVA_CONFIG_DIR']) {
  const folder = process.env[name];
  if (folder) process.env[name] = resolve(folder);
}

const { start } = await import('./start.ts');
await start(shellEnvNotes);
