import type { AgentProvider, LlmAuthType, LlmConnection, LlmProviderType } from '@zorva-agent/core';
import {
  getDefaultLlmConnection,
  getLlmConnection,
  isCopilotProvider,
  isOpenAIProvider,
  isValidProviderAuthCombination,
  validateCodexPath,
} from '../config/index.ts';
import type { AgentBackend } from './base-agent.ts';
import { ClaudeAgent } from './claude/index.ts';
import { CodexAgent } from './codex/codex-agent.ts';
import { CopilotAgent } from './copilot/copilot-agent.ts';
import type { BackendAuthType, BackendConfig } from './backend/types.ts';

export function createBackend(config: BackendConfig): AgentBackend {
  if (config.provider === 'anthropic') return new ClaudeAgent(config);
  if (config.provider === 'openai') return new CodexAgent(config);
  if (config.provider === 'copilot') return new CopilotAgent(config);
  throw new Error(`Unknown provider: ${config.provider}`);
}

export function providerTypeToAgentProvider(providerType: LlmProviderType): AgentProvider {
  if (isOpenAIProvider(providerType)) return 'openai';
  return isCopilotProvider(providerType) ? 'copilot' : 'anthropic';
}

export function connectionAuthTypeToBackendAuthType(authType: LlmAuthType): BackendAuthType | undefined {
  return authType === 'none' || authType === 'environment' ? undefined : authType;
}

/** The session's own connection, else its workspace's, else the default one. A slug without a connection is passed over. */
export function resolveSessionConnection(sessionSlug?: string, workspaceSlug?: string): LlmConnection | null {
  const slugs = [sessionSlug, workspaceSlug, getDefaultLlmConnection()];
  for (const slug of slugs) {
    const connection = slug && getLlmConnection(slug);
    if (connection) return connection;
  }
  return null;
}

export function createConfigFromConnection(connection: LlmConnection, base: BackendConfig): BackendConfig {
  const { slug, providerType, authType, defaultModel } = connection;
  return {
    ...base,
    provider: providerTypeToAgentProvider(providerType),
    providerType,
    authType: connectionAuthTypeToBackendAuthType(authType),
    connectionSlug: slug,
    model: base.model || defaultModel || undefined,
  };
}

/** Fails for a connection that cannot work. */
export function createBackendFromConnection(slug: string, base: BackendConfig): AgentBackend {
  const connection = getLlmConnection(slug);
  if (!connection) throw new Error(`LLM connection not found: ${slug}`);
  const { name, providerType, authType } = connection;
  if (!isValidProviderAuthCombination(providerType, authType)) {
    throw new Error(
      `Invalid LLM connection configuration: provider '${providerType}' does not support auth type '${authType}'. ` +
        `Please update the connection settings for '${name}'.`,
    );
  }
  const { isValid, error } = validateCodexPath(connection);
  if (!isValid) throw new Error(error);
  return createBackend(createConfigFromConnection(connection, base));
}
