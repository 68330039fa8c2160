import { spawn } from 'node:child_process';
import { clientSettings } from '@zorva-agent/shared/auth/client-settings';

/** Starts the application again when this process ends, after everything has been saved. */
export function relaunchAtExit([program = '', ...args]: string[]): void {
  // Keeps only the argument `--debug`. A link among the arguments would be opened a second time, and `--hidden` would
  // start the application without a window.
  const kept = process.argv.includes('--debug') ? ['--debug'] : [];
  const env = { ...process.env, ...clientSettings };
  process.once('exit', () => spawn(program, [...args, ...kept], { env, detached: true, stdio: 'ignore' }));
}
