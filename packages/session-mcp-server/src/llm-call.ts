import type { SessionToolContext } from '@zorva-agent/session-tools-core';
import { callLlm, type CallLlmInput, type LlmCallResult } from '@zorva-agent/shared/agent/llm-tool';
import { ANTHROPIC_MODELS, getDefaultSummarizationModel } from '@zorva-agent/shared/config';
import * as z from 'zod';

const resultSchema = z.union([
  z.object({ error: z.string() }),
  z.object({ text: z.string(), model: z.string().default('') }),
]);

/**
 * Creates the function that answers `call_llm`. If the call already contains a result, the function returns that
 * result. If not, it asks the session's agent through the given port. Without a port, it asks the provider, with the
 * API key from the environment.
 */
export function createLlmCall(givenPort: string | undefined): SessionToolContext['callLlm'] {
  const port = givenPort ?? process.env.ZORVA_LLM_CALLBACK_PORT;
  const secret = process.env.ZORVA_LLM_CALLBACK_SECRET ?? '';
  // Source servers that are tested from here inherit the environment, so the secret must not stay in it.
  delete process.env.ZORVA_LLM_CALLBACK_SECRET;
  return async (input, signal) => {
    const { _precomputedResult: precomputed } = input;
    if (typeof precomputed === 'string') return readResult(precomputed);
    return port ? askAgent(input, Number(port), secret, signal) : askProvider(input, signal);
  };
}

async function askAgent(
  input: CallLlmInput,
  port: number,
  secret: string,
  signal: AbortSignal,
): Promise<LlmCallResult> {
  const response = await fetch(`http://127.0.0.1:${port}/call-llm`, {
    method: 'POST',
    // Without the secret, any program or web page could use the agent to read files and spend tokens.
    headers: { authorization: `Bearer ${secret}`, 'content-type': 'application/json' },
    body: JSON.stringify(input),
    signal,
  });
  const body = await response.text();
  return response.ok ? readResult(body) : { error: `The application refused the call (HTTP ${response.status}).` };
}

async function askProvider(input: CallLlmInput, signal: AbortSignal): Promise<LlmCallResult> {
  const { ANTHROPIC_API_KEY: apiKey, ANTHROPIC_BASE_URL: baseUrl } = process.env;
  if (!apiKey) return { error: 'No ANTHROPIC_API_KEY environment variable set. Cannot call secondary LLM.' };
  const sender = { kind: 'api', apiKey, baseUrl } as const;
  return callLlm(input, { models: ANTHROPIC_MODELS, smallModel: getDefaultSummarizationModel(), sender }, signal);
}

function readResult(json: string): LlmCallResult {
  return resultSchema.safeParse(JSON.parse(json)).data ?? { error: 'Unknown error calling LLM' };
}
