import type { BackendConfig, SessionScopedToolCallbacks } from '@zorva-agent/shared/agent';
import { callTool, createInProcessServer, describeTool, type Tool } from '@zorva-agent/shared/mcp';
import type { InProcessContext, SessionToolContext } from './context.ts';
import { signInTools } from './sources/index.ts';
import { submitPlan } from './submit-plan.ts';
import { inProcessTools, sessionTools } from './table.ts';

/** Tools that can safely run a second time, because they only call a callback and change nothing themselves. */
const HANDING_OVER: Tool<SessionToolContext>[] = [submitPlan, ...signInTools];

/** The part of an agent's configuration that provides the session's tools. */
export function configureSessionTools(
  session: Omit<InProcessContext, 'callbacks' | 'callLlm'>,
): Required<
  Pick<BackendConfig, 'createSessionTools' | 'harmlessSessionTools' | 'listSessionTools' | 'replaySessionTool'>
> {
  return {
    harmlessSessionTools: inProcessTools.filter(({ isHarmless }) => isHarmless).map(({ name }) => name),
    createSessionTools: (agent) => {
      const context = { ...session, callbacks: afterAnswer(agent), callLlm: agent.callLlm };
      return createInProcessServer({ name: 'session', tools: inProcessTools, context });
    },
    listSessionTools: () => sessionTools.map(describeTool),
    replaySessionTool: async (name, input, callbacks) => {
      await callTool(
        { tools: HANDING_OVER, context: { ...session, callbacks, callLlm: callbacks.callLlm } },
        name,
        input,
      );
    },
  };
}

/**
 * Delays the callbacks until the tool has returned its answer, because they make the session stop the model. If the
 * model were stopped before, the call would have no answer, and would later look like a failed call.
 */
function afterAnswer(agent: SessionScopedToolCallbacks): InProcessContext['callbacks'] {
  return {
    onPlanSubmitted: (planPath) => setImmediate(agent.onPlanSubmitted, planPath),
    onAuthRequest: (request) => setImmediate(agent.onAuthRequest, request),
  };
}
