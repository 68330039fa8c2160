import { sessionTools, type SessionToolContext } from '@zorva-agent/session-tools-core';
import { runStdioProgram, StartRefusal } from '@zorva-agent/shared/mcp';
import { createLlmCall } from './llm-call.ts';

// The session tools, for the runtimes that take none from the main process. Such a runtime's agent learns of a plan or
// a sign-in request from the call that it sees succeed: the lines on the error stream only tell who watches.

const USAGE = 'Usage: session-mcp-server --session-id <id> --workspace-root <path> --plans-folder <path>';

await runStdioProgram<SessionToolContext>({
  name: 'Session MCP Server',
  nameInSentence: 'session MCP server',
  switches: ['--session-id', '--workspace-root', '--plans-folder', '--callback-port'],
  start(switches) {
    const { '--session-id': sessionId, '--workspace-root': workspacePath } = switches;
    if (!sessionId || !workspacePath || !switches['--plans-folder']) throw new StartRefusal(USAGE);
    return {
      name: 'zorva-agent-session',
      version: '0.3.1',
      tools: sessionTools,
      context: {
        sessionId,
        workspacePath,
        callbacks: {
          onPlanSubmitted: (planPath) => writeCallback('plan_submitted', { sessionId, planPath }),
          onAuthRequest: (request) => writeCallback('auth_request', request),
        },
        callLlm: createLlmCall(switches['--callback-port']),
      },
      startedLine: `Session MCP Server started for session ${sessionId}`,
    };
  },
});

function writeCallback(kind: string, fields: object): void {
  process.stderr.write(`__CALLBACK__${JSON.stringify({ __callback__: kind, ...fields })}\n`);
}
