import type { AgentProvider, LlmAuthType, LlmConnection } from '@zorva-agent/core';
import {
  getDefaultLlmConnection,
  getLlmConnection,
  isValidProviderAuthCombination,
  providerTypeToAgentProvider,
  validateCodexPath,
} from '../config/index.ts';
import type { BackendAuthType, BackendConfig } from './backend/types.ts';
import type { AgentBackend } from './base-agent.ts';
import { ClaudeAgent } from './claude/index.ts';
import { CodexAgent } from './codex/codex-agent.ts';
import { CopilotAgent } from './copilot/copilot-agent.ts';

const AGENTS: Record<AgentProvider, new (config: BackendConfig) => AgentBackend> = {
  anthropic: ClaudeAgent,
  openai: CodexAgent,
  copilot: CopilotAgent,
};

export function createBackend(config: BackendConfig): AgentBackend {
  const Agent = AGENTS[config.provider];
  if (!Agent) throw new Error(`Unknown provider: ${config.provider}`);
  return new Agent(config);
}

export function connectionAuthTypeToBackendAuthType(authType: LlmAuthType): BackendAuthType | undefined {
  return authType === 'none' || authType === 'environment' ? undefined : authType;
}

/** Returns the session's connection. If it does not exist, returns that of the workspace, and then the default one. */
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

/** Throws if the connection does not exist or its settings do not fit together. */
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
