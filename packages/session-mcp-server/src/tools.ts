import { sessionTools } from '@zorva-agent/session-tools-core';
import { createProgramTools } from '@zorva-agent/shared/mcp';
import { createLlmCall } from './llm-call.ts';

export function createTools(sessionId: string, workspacePath: string, callbackPort: string | undefined) {
  return createProgramTools({
    tools: sessionTools,
    context: {
      sessionId,
      workspacePath,
      callbacks: {
        onPlanSubmitted: (planPath) => writeCallback('plan_submitted', { sessionId, planPath }),
        onAuthRequest: (request) => writeCallback('auth_request', request),
      },
      callLlm: createLlmCall(callbackPort),
    },
  });
}

/**
 * Reports the event on stderr, for any program that reads it. The application does not need this report, because it
 * handles a plan or a sign-in request when it sees the tool call succeed.
 */
function writeCallback(kind: string, fields: object): void {
  process.stderr.write(`__CALLBACK__${JSON.stringify({ __callback__: kind, ...fields })}\n`);
}
