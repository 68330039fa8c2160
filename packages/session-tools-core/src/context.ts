import type { AuthRequest } from '@zorva-agent/core';
import type { CallLlmInput, LlmCallResult } from '@zorva-agent/shared/agent/llm-tool';
import type { ToolAnswer } from '@zorva-agent/shared/mcp';

/** What a tool gets from its session, both in the main process and in a separate program. */
export interface SessionToolContext {
  sessionId: string;
  workspacePath: string;
  /** Both callbacks end the turn, because the user has to act next. */
  callbacks: {
    onPlanSubmitted(planPath: string): void;
    onAuthRequest(request: AuthRequest): void;
  };
  callLlm(input: CallLlmInput, signal: AbortSignal): Promise<LlmCallResult>;
}

export interface InProcessContext extends SessionToolContext {
  workspaceId: string;
  /** The slug of the workspace's agent to which the session belongs. Null if a person started the session. */
  agentSlug: string | null;
}

export function failure(text: string): ToolAnswer {
  return { text, isError: true };
}
