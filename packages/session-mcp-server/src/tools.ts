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

/** The session learns of a plan or a sign-in request from the call that it sees succeed: these lines only tell who watches. */
function writeCallback(kind: string, fields: object): void {
  process.stderr.write(`__CALLBACK__${JSON.stringify({ __callback__: kind, ...fields })}\n`);
}
