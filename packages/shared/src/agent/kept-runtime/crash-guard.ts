import { spawn } from 'node:child_process';
import { getToolProgram } from '../../mcp/tool-programs.ts';
import { createLogger } from '../../utils/index.ts';

const log = createLogger('agent');

/**
 * When the application dies, the runtime ends by itself and takes its tool servers along, but not what the model's
 * commands have detached. So a shell waits for the end of the pipe that it has from here, and then becomes the program
 * that ends the rest. It has the runtime's mark, and so ends with it.
 */
export function guardAgainstCrash(mark: Record<string, string>): void {
  if (process.platform === 'win32') return; // There, no process can be found by its mark.
  const { command, args } = getToolProgram('after-crash');
  // A group of its own: a signal from the terminal reaches the application alone.
  const shell = spawn('/bin/sh', ['-c', 'read -r _; exec "$0" "$@"', command, ...args], {
    env: mark,
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  shell.on('error', (error) => log.debug(`No guard against a crash: ${error.message}`));
  shell.unref();
}
