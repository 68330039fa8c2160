import { spawn } from 'node:child_process';
import { clientSettings } from '@zorva-agent/shared/auth/client-settings';

/** Runs the command as the very last thing that this process does, when all else has been written. */
export function relaunchAtExit([program = '', ...args]: string[]): void {
  // Of this start's arguments only the debug mode lasts: its link has been followed, and its windows are to be seen.
  const kept = process.argv.includes('--debug') ? ['--debug'] : [];
  const env = { ...process.env, ...clientSettings };
  process.once('exit', () => spawn(program, [...args, ...kept], { env, detached: true, stdio: 'ignore' }));
}
