import { spawn } from 'node:child_process';
import { clientSettings } from '@zorva-agent/shared/auth/client-settings';

/** Runs the command at the very end of this process, when everything has been saved. */
export function relaunchAtExit([program = '', ...args]: string[]): void {
  // Only the debug mode is kept from this start's arguments. A link has been opened already, and the windows should not
  // stay hidden.
  const kept = process.argv.includes('--debug') ? ['--debug'] : [];
  const env = { ...process.env, ...clientSettings };
  process.once('exit', () => spawn(program, [...args, ...kept], { env, detached: true, stdio: 'ignore' }));
}
