import type { AgentProvider, LlmConnection } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { CredentialsMissingError, findCodexAccess, findConnectionAccess, NO_KEY } from '@zorva-agent/shared/agent';
import { ANTHROPIC_URL } from '@zorva-agent/shared/agent/interceptor';
import { getValidChatGptTokens, getValidClaudeOAuthToken } from '@zorva-agent/shared/auth-state';
import {
  getDefaultModelForConnection,
  getLlmConnection,
  getModelId,
  PROVIDERS,
  providerTypeToAgentProvider,
  touchLlmConnection,
} from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { discoverModels } from './model-discovery.ts';
import { modelNotFound, probeMessages, probeModelList, probeResponses, type Endpoint } from './probes.ts';

// Tests whether a connection to a model works. The connection can be a stored one, or one whose data the user has just
// typed. If it does not work, the test throws an error whose message is shown to the user.

const OPENROUTER_HOST = 'openrouter.ai';

/** The gateways that accept Anthropic's own model names. The user does not have to name a model for them. */
const KNOWN_GATEWAYS = [OPENROUTER_HOST, 'ai-gateway.vercel.sh'];

const NO_ENDPOINT = /^404(?!.*model)/s;
const REFUSED_KEY = /^401|unauthorized|authentication/;
const NO_TOOLS = /no endpoints found that support tool use|function calling not available|doesn't support tool/;

export async function testMessagesEndpoint(key: string, baseUrl: string | undefined, models: string[]): Promise<void> {
  if (!key && !baseUrl) throw new Error('API key is required');
  const endpoint = { address: baseUrl || ANTHROPIC_URL, key: key || NO_KEY };
  if (models.length > 0) return probeMessages(endpoint, models, explainTyped);
  if (baseUrl && !KNOWN_GATEWAYS.some((host) => baseUrl.includes(host))) {
    throw new Error('Please specify a model for custom endpoints');
  }
  await probeMessages(endpoint, [getDefaultModelForConnection('anthropic')], (reason, model) =>
    explainTyped(reason, model, 'Could not access the default model. Check your API key permissions and billing.'),
  );
}

export async function testModelsEndpoint(key: string, baseUrl: string | undefined, models: string[]): Promise<void> {
  if (!key) throw new Error('API key is required');
  await probeModelList({ address: baseUrl || PROVIDERS.openai.address, key }, models);
}

/** Tests a stored connection. If it works, stores the present time as the time of its last use. */
export async function testStoredConnection(slug: string): Promise<void> {
  const connection = getLlmConnection(slug);
  if (!connection) throw new Error('Connection not found');
  if (!(await getCredentialManager().canSignIn(connection))) throw new Error('No credentials configured');
  await TESTS[providerTypeToAgentProvider(connection.providerType)](connection);
  if (connection.providerType === 'openai') void discoverModels(slug);
  touchLlmConnection(slug);
}

const TESTS: Record<AgentProvider, (connection: LlmConnection) => Promise<void>> = {
  anthropic: testAnthropicConnection,
  openai: testOpenAiConnection,
  copilot: testCopilotConnection,
};

async function testCopilotConnection({ slug }: LlmConnection): Promise<void> {
  await discoverModels(slug).catch((error: unknown) => {
    throw new Error(`Failed to load Copilot models: ${reasonOf(error)}`);
  });
}

async function testOpenAiConnection(connection: LlmConnection): Promise<void> {
  const { slug, providerType, authType, defaultModel } = connection;
  if (providerType === 'openai_compat' && !defaultModel) {
    throw new Error('Default model is required for OpenAI-compatible providers.');
  }
  if (authType === 'oauth') return renewChatGptTokens(slug);
  const { baseUrl, login } = await findCodexAccess(slug);
  const address = baseUrl?.replace(/\/v1$/, '') ?? PROVIDERS.openai.address;
  const endpoint = { address, key: login?.type === 'apiKey' ? login.apiKey : null };
  await probeModelList(endpoint, listModels(connection));
  // Also sends a question to a model. Many servers can list their models, but do not offer the API that Codex uses.
  const model = defaultModel || getDefaultModelForConnection(providerType);
  await probeResponses(endpoint, [model], explainStoredOpenAi);
}

async function renewChatGptTokens(connectionSlug: string): Promise<void> {
  const stored = await getCredentialManager().getLlmOAuth(connectionSlug);
  if (!stored?.refreshToken) throw new Error('No refresh token available. Please re-authenticate.');
  const renewed = await getValidChatGptTokens(connectionSlug, stored.accessToken);
  if (!renewed) throw new Error('ChatGPT authentication expired. Please re-authenticate.');
}

async function testAnthropicConnection(connection: LlmConnection): Promise<void> {
  const { slug, providerType, authType, defaultModel } = connection;
  if (authType === 'oauth') {
    // Only checks whether there is a valid token. A test request would fail even with a valid one, because the API
    // accepts such tokens only from the runtime.
    const { accessToken, migrationRequired } = await getValidClaudeOAuthToken(slug);
    if (!accessToken) throw new Error(migrationRequired?.message ?? 'OAuth token expired. Please re-authenticate.');
    return;
  }
  const isCompatible = providerType === 'anthropic_compat';
  if (isCompatible && !defaultModel) throw new Error('Default model is required for Anthropic-compatible providers.');
  if (authType === 'iam_credentials' || authType === 'service_account_file') return; // only the cloud service can check these
  const listed = isCompatible ? listModels(connection) : [];
  const models = listed.length > 0 ? listed : [defaultModel || getDefaultModelForConnection(providerType)];
  await probeMessages(await findEndpoint(slug), models, explainStored);
}

/** Returns the address and the key that a conversation with this connection would use. */
async function findEndpoint(slug: string): Promise<Endpoint> {
  const { env, secret } = await findConnectionAccess(slug).catch((error: unknown) => {
    throw error instanceof CredentialsMissingError ? new Error('Could not retrieve credentials') : error;
  });
  const { ANTHROPIC_BASE_URL, ANTHROPIC_API_KEY } = { ...process.env, ...env };
  const key = secret?.value ?? ANTHROPIC_API_KEY;
  if (!key) throw new Error('ANTHROPIC_API_KEY environment variable not set');
  return { address: ANTHROPIC_BASE_URL || ANTHROPIC_URL, key };
}

function listModels({ models, defaultModel }: LlmConnection): string[] {
  const ids = (models ?? []).map(getModelId).filter(Boolean);
  if (defaultModel && ids.length > 0 && !ids.includes(defaultModel)) {
    throw new Error(`Default model "${defaultModel}" is not in the configured model list.`);
  }
  return ids;
}

function explainTyped(reason: string, model: string, notFound = modelNotFound(model)): string | undefined {
  if (REFUSED_KEY.test(reason)) return 'Invalid API key';
  // A gateway returns the status 404 in three cases: its data policy forbids the request, the model cannot use tools,
  // or the endpoint does not exist. The first two cases have clear texts, so they are checked first.
  if (/data policy|privacy/.test(reason)) {
    return `Data policy restriction. Configure your privacy settings at ${OPENROUTER_HOST}/settings/privacy`;
  }
  if (NO_TOOLS.test(reason) || ['tool', 'not', 'support'].every((word) => reason.includes(word))) {
    return `Model "${model}" does not support tool/function calling. Zorva Agent requires a model with tool support (e.g. Claude, GPT-4, Gemini).`;
  }
  if (NO_ENDPOINT.test(reason)) {
    return 'Endpoint not found. Ensure the server supports the Anthropic Messages API (/v1/messages). For Ollama, version 0.14+ is required.';
  }
  return /^404|model not found|is not a valid model|invalid model/.test(reason) ? notFound : undefined;
}

const STORED_REFUSALS: [RegExp, string][] = [
  [NO_ENDPOINT, 'Endpoint not found. Ensure the server supports the Anthropic Messages API.'],
  [REFUSED_KEY, 'Authentication failed. Check your API key or OAuth token.'],
  [/^429|rate limit|quota/, 'Rate limited or quota exceeded. Try again later.'],
  [/credit|billing|insufficient/, 'Billing issue. Check your account credits or payment method.'],
  [/model not found|invalid model/, 'Model not found. Check the connection configuration.'],
];

function explainStored(reason: string): string | undefined {
  return STORED_REFUSALS.find(([pattern]) => pattern.test(reason))?.[1];
}

function explainStoredOpenAi(reason: string): string | undefined {
  if (NO_ENDPOINT.test(reason))
    return 'Endpoint not found. Ensure the server supports the Responses API (/v1/responses).';
  return explainStored(reason);
}
