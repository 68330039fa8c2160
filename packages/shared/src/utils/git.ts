import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/**
 * Runs git for a folder and returns its output. Returns null if git fails, for example because the folder is in no
 * repository or git is not installed.
 */
export async function runGit(folder: string, args: readonly string[], timeout = 5000): Promise<string | null> {
  try {
    // Passes the folder as an argument and does not start git inside it. Otherwise Windows would run a program named
    // "git" from that folder. Turns off the file system monitor, because the repository's settings could name any
    // program for it.
    const ownArgs = ['-C', folder, '-c', 'core.fsmonitor=false', ...args];
    const running = promisify(execFile)('git', ownArgs, { timeout, windowsHide: true, maxBuffer: Infinity });
    const { stdout } = await running;
    // If git ends by itself just when its time is over, Node reports success, but has thrown away the output.
    return running.child.killed ? null : stdout.trim();
  } catch {
    return null;
  }
}
