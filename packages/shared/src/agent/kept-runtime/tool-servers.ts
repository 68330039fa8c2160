/*
 * Builds the server configurations that a runtime gets: those of the session's sources, the
 * application's session server and, if there are API sources, its bridge server.
 * `prepareToolServers` first writes the files for both programs into `home`, then passes their
 * paths as switches. The programs reach this process through the loopback, whose port and token go
 * into their environment. In the last step, every stdio server gets the runtime's mark.
 */
import { join } from 'node:path';
import type { McpServerConfig } from '@zorva-agent/core';
import { RENEWAL_VARIABLE, renewRefusedToken, type RenewalAddress } from '../../auth/index.ts';
import { getToolProgram, type ToolProgram } from '../../mcp/tool-programs.ts';
import { getSessionPath, getSessionPlansPath } from '../../sessions/index.ts';
import { loadSource } from '../../sources/index.ts';
import { atomicWriteFileSync, writeJsonFileSync } from '../../utils/index.ts';
import type { Loopback } from './loopback.ts';

type Servers = Record<string, McpServerConfig>;

/** The external tools of a session. */
export interface ToolSettings {
  /** The servers of the session's sources, and the documentation server. */
  servers: Servers;
  /**
   * The sources that the bridge program offers as tools. If the list is empty, that program is not
   * configured at all.
   */
  apiSlugs: string[];
}

interface ServerPlace {
  workspaceRoot: string;
  sessionId: string;
  /**
   * If absent, no list file is written and the `--tool-list` switch is left out.
   */
  listSessionTools?: () => object[];
  home: string;
  loopback: Loopback;
  mark: Record<string, string>;
}

/**
 * Variables with which our servers find the application's files. They are passed explicitly, because Codex passes on
 * almost none of its environment.
 */
const OWN_VARIABLES = /^(?:TOLVAN_|ZORVA_|XDG_|HOME$|USERPROFILE$|APPDATA$|NODE_EXTRA_CA_CERTS$)/;

/** Returns all servers of a runtime, including the application's own. Also writes the files that these servers read. */
export function prepareToolServers({ servers, apiSlugs }: ToolSettings, place: ServerPlace): Servers {
  const { workspaceRoot, sessionId, listSessionTools, home, loopback, mark } = place;
  const listFile = join(home, 'session-tools.json');
  if (listSessionTools) atomicWriteFileSync(listFile, JSON.stringify(listSessionTools()));
  const port = String(loopback.port);
  // The application's own entries come after the spread, so they replace a source's server that is
  // also called `session`.
  const all: Servers = {
    ...servers,
    session: ownServer(
      'session-mcp-server',
      {
        '--session-id': sessionId,
        '--workspace-root': workspaceRoot,
        '--plans-folder': getSessionPlansPath(workspaceRoot, sessionId),
        '--callback-port': port,
        ...(listSessionTools && { '--tool-list': listFile }),
      },
      { ZORVA_LLM_CALLBACK_PORT: port, ZORVA_LLM_CALLBACK_SECRET: loopback.token },
    ),
  };
  if (apiSlugs.length > 0) {
    const file = join(home, 'bridge-config.json');
    writeJsonFileSync(file, { sources: apiSlugs.map((slug) => ({ slug })) });
    const switches = { '--config': file, '--session': getSessionPath(workspaceRoot, sessionId) };
    // The program sends only the slug, and the renewal itself runs in this process. The body is
    // unchecked JSON, hence the test for a string. An unknown source also gets `{}`, so this
    // answer does not tell whether a token was renewed.
    const renewal: RenewalAddress = loopback.serve('/renew-token', async (slug) => {
      const source = typeof slug === 'string' ? loadSource(workspaceRoot, slug) : null;
      if (source) await renewRefusedToken(source);
      return {};
    });
    all['api-bridge'] = ownServer('bridge-mcp-server', switches, { [RENEWAL_VARIABLE]: JSON.stringify(renewal) });
  }
  // The mark is spread last, so a server's own variables cannot override it. Servers of other
  // types have no local process to mark and stay as they are.
  return mapServers(all, (server) =>
    server.type === 'stdio' ? { ...server, env: { ...server.env, ...mark } } : server,
  );
}

export function mapServers<Spelt>(
  servers: Servers,
  spell: (server: McpServerConfig, name: string) => Spelt,
): Record<string, Spelt> {
  return Object.fromEntries(Object.entries(servers).map(([name, server]) => [name, spell(server, name)]));
}

function ownServer(program: ToolProgram, switches: Record<string, string>, own = {}): McpServerConfig {
  const { command, args } = getToolProgram(program);
  const inherited = Object.entries(process.env).filter(([name]) => OWN_VARIABLES.test(name));
  // `own` wins over inherited values, for example when this process itself runs with another
  // callback port.
  const env = { ...Object.fromEntries(inherited.map(([name, value = '']) => [name, value])), ...own };
  // Each switch is followed by its value: `{ '--session-id': 'a' }` becomes `'--session-id', 'a'`
  // after the program's own arguments.
  return { type: 'stdio', command, args: [...args, ...Object.entries(switches).flat()], env };
}
