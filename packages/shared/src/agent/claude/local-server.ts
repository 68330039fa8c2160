import type { McpServerConfig } from '@zorva-agent/core';
import { BLOCKED_ENV_VARS } from '../../mcp/child-environment.ts';

/**
 * The runtime starts every server in the working folder and with its own whole environment, and has no setting for either.
 * So a shell goes to the server's folder first, and drops the keys that the source does not give it.
 */
export function startedAsTested(server: McpServerConfig): McpServerConfig {
  if (server.type !== 'stdio') return server;
  const { command, args = [], env = {}, cwd = '.' } = server;
  const withheld = BLOCKED_ENV_VARS.filter((name) => !Object.hasOwn(env, name));
  // The command interpreter of Windows would read the arguments anew.
  if (process.platform === 'win32') {
    return { ...server, env: { ...Object.fromEntries(withheld.map((name) => [name, ''])), ...env } };
  }
  const script = `unset ${withheld.join(' ')}; cd "$0" && exec "$@"`;
  return { type: 'stdio', command: '/bin/sh', args: ['-c', script, cwd, command, ...args], env };
}
