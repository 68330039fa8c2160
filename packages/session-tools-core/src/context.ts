import type { AuthRequest } from '@zorva-agent/core';
import type { CallLlmInput, LlmCallResult } from '@zorva-agent/shared/agent/llm-tool';
import type { ToolAnswer } from '@zorva-agent/shared/mcp';

/** What a tool knows of its session, in the main process and in a program of its own alike. */
export interface SessionToolContext {
  sessionId: string;
  workspacePath: string;
  /** Either ends the turn: the user has the word. */
  callbacks: {
    onPlanSubmitted(planPath: string): void;
    onAuthRequest(request: AuthRequest): void;
  };
  callLlm(input: CallLlmInput, signal: AbortSignal): Promise<LlmCallResult>;
}

export interface InProcessContext extends SessionToolContext {
  workspaceId: string;
  /** Null in a session that a person has begun. */
  agentSlug: string | null;
}

export function failure(text: string): ToolAnswer {
  return { text, isError: true };
}
