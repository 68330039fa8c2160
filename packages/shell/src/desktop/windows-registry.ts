import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

// Reads and writes the Windows registry, which contains the programs that start at login and the program for each kind
// of link. Not tested on Windows.

const run = promisify(execFile);

/**
 * Returns the output of `reg.exe` for the value `name` of a key, or null if there is none. Without a name, reads the
 * key's default value.
 */
export async function readRegistry(key: string, name?: string): Promise<string | null> {
  const answer = await run('reg.exe', ['query', key, ...valueName(name)]).catch(() => null);
  return answer && answer.stdout;
}

export async function writeRegistry(key: string, name: string | undefined, value: string): Promise<void> {
  await run('reg.exe', ['add', key, ...valueName(name), '/t', 'REG_SZ', '/d', value, '/f']);
}

export async function deleteRegistry(key: string, name: string): Promise<void> {
  if ((await readRegistry(key, name)) !== null) await run('reg.exe', ['delete', key, ...valueName(name), '/f']);
}

function valueName(name?: string): string[] {
  return name === undefined ? ['/ve'] : ['/v', name];
}

/**
 * Joins a program and its arguments to a command line. Adds quotes and backslashes, so that Windows programs read the
 * same arguments from it.
 */
export function windowsCommandLine(command: string[]): string {
  return command.map((item) => `"${item.replaceAll(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`).join(' ');
}
