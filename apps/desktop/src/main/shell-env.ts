import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

// This module runs before the rest of the program is loaded, because other modules read the environment when they are
// loaded. So it must not import any of them.

const MARKER = '__ENV_START__';
const TIME_LIMIT_MS = 5000;
const PAGE_BUILD_PREFIX = 'VITE_';

export interface ShellEnvNote {
  level: 'info' | 'warn';
  text: string;
}

/**
 * Copies the environment of the user's login shell into `env`. On macOS, an application that was started from the Dock
 * does not have this environment, and would not find the user's programs. Returns lines for the log, which is not open
 * yet.
 */
export function loadShellEnv(env = process.env, platform = process.platform, limit = TIME_LIMIT_MS): ShellEnvNote[] {
  if (platform !== 'darwin') return [];
  if (env.DEV_SERVER_URL) return [note('info', 'Skipping in dev mode (already have shell environment)')];
  const shell = env.SHELL || '/bin/zsh';
  const beginning = note('info', `Loading environment from ${shell}`);
  try {
    const variables = readVariables(shell, env, limit).filter(([name]) => !name.startsWith(PAGE_BUILD_PREFIX));
    Object.assign(env, Object.fromEntries(variables));
    const path = env.PATH ? [note('info', `PATH has ${env.PATH.split(':').length} entries`)] : [];
    return [beginning, note('info', `Loaded ${variables.length} environment variables`), ...path];
  } catch (error) {
    addCommonFolders(env);
    const failure = note('warn', `Failed to load shell environment: ${String(error)}`);
    return [beginning, failure, note('warn', 'Adding common paths as fallback')];
  }
}

function readVariables(shell: string, { HOME, USER, TMPDIR }: NodeJS.ProcessEnv, timeout: number): [string, unknown][] {
  // Prints the variables as JSON, because a value can have several lines. The marker shows where the JSON begins,
  // because the shell's start-up files may print something too.
  const node = `'${process.execPath.replaceAll("'", String.raw`'\''`)}'`;
  const command = `${node} -p '"${MARKER}" + JSON.stringify(process.env)'`;
  const quiet = { APPLE_SUPPRESS_DEVELOPER_TOOL_POPUP: '1', GIT_TERMINAL_PROMPT: '0' };
  const { error, status, stdout } = spawnSync(shell, ['-l', '-i', '-c', command], {
    env: { HOME, USER, TMPDIR, SHELL: shell, TERM: 'xterm-256color', ...quiet },
    encoding: 'utf8',
    timeout,
    killSignal: 'SIGKILL', // an interactive shell ignores SIGTERM
  });
  if (error) throw error;
  if (status !== 0) throw new Error(`The shell ended with status ${status}`);
  const listing = new RegExp(`${MARKER}(\\{[^\\n]*)`).exec(stdout)?.[1];
  try {
    return Object.entries(JSON.parse(listing ?? '{}'));
  } catch {
    // Replaces the parser's error, which would quote the variables and their secrets.
    throw new Error('The shell printed something into its listing');
  }
}

function addCommonFolders(env: NodeJS.ProcessEnv): void {
  const system = ['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin', '/usr/local/sbin'];
  const { HOME: home } = env;
  const personal = home ? ['.local', '.bun', '.cargo'].map((folder) => join(home, folder, 'bin')) : [];
  const present = (env.PATH || '/usr/bin:/bin:/usr/sbin:/sbin').split(':');
  env.PATH = [...new Set([...system, ...personal, ...present])].join(':');
}

function note(level: ShellEnvNote['level'], text: string): ShellEnvNote {
  return { level, text: `[shell-env] ${text}` };
}
