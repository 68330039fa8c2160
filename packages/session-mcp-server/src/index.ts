import { readFileSync } from 'node:fs';
import { runStdioProgram, StartRefusal } from '@zorva-agent/shared/mcp/stdio-program';
import type { createTools } from './tools.ts';

// Provides the session tools as a separate program, for runtimes that cannot get them from the main process. A
// session's first message waits for the list of tools, but most sessions call none of them. So the list comes from a
// file, and the tools are loaded at the first call.

const USAGE = 'Usage: session-mcp-server --session-id <id> --workspace-root <path> --plans-folder <path>';

runStdioProgram({
  name: 'Session MCP Server',
  nameInSentence: 'session MCP server',
  switches: ['--session-id', '--workspace-root', '--plans-folder', '--callback-port', '--tool-list'],
  start(switches) {
    const { '--session-id': sessionId, '--workspace-root': workspacePath, '--tool-list': listFile } = switches;
    if (!sessionId || !workspacePath || !switches['--plans-folder']) throw new StartRefusal(USAGE);
    let tools: Promise<ReturnType<typeof createTools>> | undefined;
    const load = () =>
      (tools ??= import('./tools.ts').then(({ createTools }) =>
        createTools(sessionId, workspacePath, switches['--callback-port']),
      ));
    return {
      name: 'zorva-agent-session',
      version: '0.3.1',
      tools: {
        list: async () => (listFile ? JSON.parse(readFileSync(listFile, 'utf8')) : (await load()).list()),
        call: async (...call) => (await load()).call(...call),
      },
      startedLine: `Session MCP Server started for session ${sessionId}`,
    };
  },
});
