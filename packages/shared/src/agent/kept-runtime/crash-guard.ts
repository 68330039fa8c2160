import { spawn } from 'node:child_process';
import { getToolProgram } from '../../mcp/tool-programs.ts';
import { createLogger } from '../../utils/index.ts';

const log = createLogger('agent');

/**
 * Ends the model's detached commands when the application crashes. The runtime and its tool servers end by themselves.
 * `mark` is an environment variable that all processes of the runtime have.
 */
export function guardAgainstCrash(mark: Record<string, string>): void {
  if (process.platform === 'win32') return; // on Windows, processes cannot be found by their mark
  const { command, args } = getToolProgram('after-crash');
  // The shell waits until the pipe from this process closes, and then starts a program that ends all processes with the
  // mark. The shell has the mark too, so it also ends together with the runtime. It gets its own process group, so that
  // a signal from the terminal reaches only the application.
  const shell = spawn('/bin/sh', ['-c', 'read -r _; exec "$0" "$@"', command, ...args], {
    env: mark,
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  shell.on('error', (error) => log.debug(`No guard against a crash: ${error.message}`));
  shell.unref();
}
