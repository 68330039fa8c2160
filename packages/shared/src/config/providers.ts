import type { AgentProvider, LlmAuthType, LlmConnection, LlmProviderType, ModelDefinition } from '@zorva-agent/core';
import { ANTHROPIC_MODELS, COPILOT_MODELS, OPENAI_MODELS } from './models.ts';

// The providers of models. The pages import this module too, so it must not use Node functions.

export interface Provider {
  name: string;
  /** The name for connections that sign in with a subscription, such as "OpenAI Subscription". */
  subscriptionName?: string;
  runtime: AgentProvider;
  /** The address of a connection: the provider's own, one that the user enters, or one in a cloud account. */
  endpoint: 'own' | 'custom' | 'cloud';
  address?: string;
  authTypes: LlmAuthType[];
  /**
   * The models of a new connection. For an endpoint that the user enters, they are only suggestions, because the
   * endpoint may offer other models.
   */
  models: readonly (string | Readonly<ModelDefinition>)[];
  /**
   * The templates for new connections. A provider for custom endpoints may use the same slugs as the provider whose API
   * it supports.
   */
  templates?: Pick<LlmConnection, 'slug' | 'name' | 'authType'>[];
}

/** Lists show the providers in this order. */
export const PROVIDERS = {
  anthropic: {
    name: 'Anthropic API',
    subscriptionName: 'Anthropic Subscription',
    runtime: 'anthropic',
    endpoint: 'own',
    address: 'https://api.anthropic.com',
    authTypes: ['api_key', 'oauth'],
    models: ANTHROPIC_MODELS,
    templates: [
      { slug: 'anthropic-api', name: 'Anthropic (API Key)', authType: 'api_key' },
      { slug: 'claude-max', name: 'Claude Max', authType: 'oauth' },
    ],
  },
  openai: {
    name: 'OpenAI API',
    subscriptionName: 'OpenAI Subscription',
    runtime: 'openai',
    endpoint: 'own',
    address: 'https://api.openai.com',
    authTypes: ['api_key', 'oauth'],
    models: OPENAI_MODELS,
    templates: [
      { slug: 'codex', name: 'Codex (ChatGPT Plus)', authType: 'oauth' },
      { slug: 'codex-api', name: 'Codex (OpenAI API Key)', authType: 'api_key' },
    ],
  },
  copilot: {
    name: 'GitHub Copilot',
    runtime: 'copilot',
    endpoint: 'own',
    authTypes: ['oauth'],
    models: COPILOT_MODELS,
    templates: [{ slug: 'copilot', name: 'GitHub Copilot', authType: 'oauth' }],
  },
  anthropic_compat: {
    name: 'Anthropic Compatible',
    runtime: 'anthropic',
    endpoint: 'custom',
    authTypes: ['api_key_with_endpoint'],
    models: ['anthropic/claude-opus-4.6', 'anthropic/claude-sonnet-4.5', 'anthropic/claude-haiku-4.5'],
    templates: [{ slug: 'anthropic-api', name: 'Custom Anthropic-Compatible', authType: 'api_key_with_endpoint' }],
  },
  openai_compat: {
    name: 'OpenAI Compatible',
    runtime: 'openai',
    endpoint: 'custom',
    authTypes: ['api_key_with_endpoint', 'none'],
    models: ['openai/gpt-5.2-codex', 'openai/gpt-5.1-codex-mini'],
    templates: [{ slug: 'codex-api', name: 'Codex (Custom Endpoint)', authType: 'api_key_with_endpoint' }],
  },
  bedrock: {
    name: 'AWS Bedrock',
    runtime: 'anthropic',
    endpoint: 'cloud',
    authTypes: ['bearer_token', 'iam_credentials', 'environment'],
    models: ANTHROPIC_MODELS,
  },
  vertex: {
    name: 'Google Vertex',
    runtime: 'anthropic',
    endpoint: 'cloud',
    authTypes: ['oauth', 'service_account_file', 'environment'],
    models: ANTHROPIC_MODELS,
  },
} satisfies Record<LlmProviderType, Provider>;

export const PROVIDER_TYPES = Object.keys(PROVIDERS) as LlmProviderType[];

const providers = new Map<string, Provider>(Object.entries(PROVIDERS));

/** Returns undefined for an unknown provider, which a hand-edited configuration may contain. */
export function findProvider(providerType: string): Provider | undefined {
  return providers.get(providerType);
}
