import { loadShellEnv } from './shell-env.ts';

// First of all: other modules read the environment as they load.
const shellEnvNotes = loadShellEnv();

const { start } = await import('./start.ts');
await start(shellEnvNotes);
