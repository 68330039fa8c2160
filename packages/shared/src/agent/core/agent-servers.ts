import type { LoadedSource, McpServerConfig, Workspace } from '@zorva-agent/core';
import { noteSilentServer, type SourceServers } from '../../source-servers/index.ts';
import { toServerName } from '../../utils/index.ts';
import { isLocalMcpEnabled } from '../../workspaces/index.ts';

interface ServedAgent {
  getAllSources(): LoadedSource[];
  onSourceSilent?: (name: string) => void;
  onSourceUnreachable?: (name: string) => void;
}

interface ServerSettings {
  workspace: Workspace;
  docsServerUrl?: string;
}

/** The tool servers that an agent's runtime gets, and which of them it could not reach. */
export class AgentServers {
  /** The REST APIs, by the slugs of their sources. */
  apis: SourceServers['apiServers'] = {};
  readonly #agent: ServedAgent;
  readonly #config: ServerSettings;
  #mcpServers: SourceServers['mcpServers'] = {};
  /** The slugs of the sources whose servers could not be reached in the last turn. */
  #unreachable: string[] = [];

  constructor(agent: ServedAgent, config: ServerSettings) {
    this.#agent = agent;
    this.#config = config;
  }

  replace({ mcpServers, apiServers }: SourceServers): void {
    this.#mcpServers = mcpServers;
    this.apis = apiServers;
  }

  /**
   * Returns the documentation server and the allowed source servers, by name. The name of a tool contains the name of
   * its server, as in `mcp__my-source__search`.
   */
  listMcpServers(): Record<string, McpServerConfig> {
    const { workspace, docsServerUrl: url } = this.#config;
    const isLocalAllowed = isLocalMcpEnabled(workspace.rootPath);
    const sources = Object.entries(this.#mcpServers).filter(([, { type }]) => isLocalAllowed || type !== 'stdio');
    return {
      ...Object.fromEntries(sources.map(([slug, server]) => [toServerName(slug), server])),
      ...(url && { 'zorva-agents-docs': { type: 'http', url } }),
    };
  }

  /** Leaves out a server that has started but does not respond, beginning with the next turn. */
  leaveOut(name: string): void {
    const slug = this.#findSourceOf(name);
    const server = slug && this.#mcpServers[slug];
    if (!server) return;
    noteSilentServer(server);
    this.#unreachable.push(slug); // so that the user is told about it only once
    this.#agent.onSourceSilent?.(this.#nameOf(slug));
  }

  /** Call this in each turn with all servers that cannot be reached. Each is reported again only after it was reached. */
  reportUnreachable(names: readonly string[]): void {
    const slugs = names.flatMap((name) => this.#findSourceOf(name) ?? []);
    for (const slug of slugs) {
      if (!this.#unreachable.includes(slug)) this.#agent.onSourceUnreachable?.(this.#nameOf(slug));
    }
    this.#unreachable = slugs;
  }

  /** Returns the slug of the source to which the server belongs. */
  #findSourceOf(serverName: string): string | undefined {
    return Object.keys(this.#mcpServers).find((slug) => toServerName(slug) === serverName);
  }

  #nameOf(slug: string): string {
    return this.#agent.getAllSources().find(({ config }) => config.slug === slug)?.config.name ?? slug;
  }
}
