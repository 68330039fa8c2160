// A mini agent makes one quick edit to a configuration file. It has few tools and does not use extended thinking.

export const MINI_AGENT_TOOLS = ['Read', 'Edit', 'Write', 'Glob', 'Grep', 'Bash'];

export const MINI_AGENT_MCP_KEYS = ['session', 'zorva-agents-docs'];

export function filterMcpServersForMiniAgent<Server>(servers: Record<string, Server>): Record<string, Server> {
  return Object.fromEntries(Object.entries(servers).filter(([name]) => MINI_AGENT_MCP_KEYS.includes(name)));
}
