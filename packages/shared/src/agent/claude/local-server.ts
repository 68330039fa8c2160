import type { McpServerConfig } from '@zorva-agent/core';
import { BLOCKED_ENV_VARS } from '../../mcp/child-environment.ts';

/**
 * Makes the runtime start a local server through a shell. The shell changes to the server's folder, and removes
 * variables with keys that the source does not set itself. Without the shell, the server would start in the working
 * folder, with all environment variables of the runtime.
 */
export function startedAsTested(server: McpServerConfig): McpServerConfig {
  if (server.type !== 'stdio') return server;
  const { command, args = [], env = {}, cwd = '.' } = server;
  const withheld = BLOCKED_ENV_VARS.filter((name) => !Object.hasOwn(env, name));
  // No shell is used on Windows, because its command interpreter would parse the arguments again.
  if (process.platform === 'win32') {
    return { ...server, env: { ...Object.fromEntries(withheld.map((name) => [name, ''])), ...env } };
  }
  const script = `unset ${withheld.join(' ')}; cd "$0" && exec "$@"`;
  return { type: 'stdio', command: '/bin/sh', args: ['-c', script, cwd, command, ...args], env };
}
