import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import {
  getDefaultLlmConnection,
  getDefaultSummarizationModel,
  getLlmConnection,
  getMiniModel,
  getModelsByProvider,
} from '../../config/index.ts';
import type { BackendConfig, LlmCallResult, LlmQuery } from '../backend/types.ts';
import { CredentialsMissingError, findConnectionAccess } from '../core/connection-access.ts';
import { callLlm, type LlmRoute } from './call-llm.ts';
import { callLlmInput } from './input.ts';

const BACKEND_NAMES = { anthropic: 'Claude', openai: 'Codex', copilot: 'Copilot' } as const;
const NO_AUTHENTICATION =
  'No authentication configured for call_llm.\n\nConfigure one of:\n1. Anthropic API key in settings (full features)\n2. Sign in with your AI provider (basic features via OAuth)';

type QueryLlm = (query: LlmQuery) => Promise<{ text: string }>;

/** Runs the tool on the session's own connection, so that files and keys are sent only there. Never rejects. */
export async function callLlmForSession(
  given: unknown,
  config: BackendConfig,
  queryLlm: QueryLlm,
  signal: AbortSignal,
  folder?: string,
): Promise<LlmCallResult> {
  const { data: input, error } = callLlmInput.safeParse(given);
  if (error) return { error: z.prettifyError(error) };
  try {
    return await callLlm(input, { ...(await findRoute(config, queryLlm)), folder }, signal);
  } catch (failure) {
    return { error: failure instanceof CredentialsMissingError ? NO_AUTHENTICATION : reasonOf(failure) };
  }
}

async function findRoute(config: BackendConfig, queryLlm: QueryLlm): Promise<LlmRoute> {
  const { provider } = config;
  const slug = config.connectionSlug ?? getDefaultLlmConnection();
  const connection = getLlmConnection(slug ?? '');
  const access = provider === 'anthropic' ? await findConnectionAccess(slug) : undefined;
  return {
    models: connection?.models?.length ? connection.models : getModelsByProvider(provider),
    smallModel: config.miniModel ?? (connection && getMiniModel(connection)) ?? getDefaultSummarizationModel(),
    sender:
      access?.secret?.variable === 'ANTHROPIC_API_KEY'
        ? { kind: 'api', apiKey: access.secret.value, baseUrl: access.env.ANTHROPIC_BASE_URL }
        : { kind: 'backend', backendName: BACKEND_NAMES[provider], queryLlm },
  };
}
