/** The family of models. It also decides the agent runtime: Claude, Codex or Copilot. */
export type AgentProvider = 'anthropic' | 'openai' | 'copilot';

export type LlmProviderType =
  | 'anthropic'
  | 'anthropic_compat'
  | 'openai'
  | 'openai_compat'
  | 'bedrock'
  | 'vertex'
  | 'copilot';

export type LlmAuthType =
  | 'api_key'
  | 'api_key_with_endpoint'
  | 'oauth'
  | 'iam_credentials'
  | 'bearer_token'
  | 'service_account_file'
  | 'environment'
  | 'none';

export interface ModelDefinition {
  id: string;
  name: string;
  shortName: string;
  description: string;
  provider: AgentProvider;
  /** The number of tokens that fit into the model's context. */
  contextWindow: number;
  /** False if the model has no thinking levels. */
  supportsThinking?: boolean;
}

/**
 * The address and the sign-in method of a model service. The secrets are in the credential store, which finds them by
 * `slug`.
 */
export interface LlmConnection {
  slug: string;
  name: string;
  providerType: LlmProviderType;
  /** Files from older versions have this field instead of `providerType`. */
  type?: 'anthropic' | 'openai' | 'openai-compat' | null;
  authType: LlmAuthType;
  baseUrl?: string | null;
  models?: ConnectionModel[] | null;
  defaultModel?: string | null;
  codexPath?: string | null;
  awsRegion?: string | null;
  gcpProjectId?: string | null;
  gcpRegion?: string | null;
  createdAt: number;
  lastUsedAt?: number | null;
}

/** A model's id, or details of the model. */
export type ConnectionModel = string | (Partial<ModelDefinition> & Pick<ModelDefinition, 'id'>);

export interface LlmConnectionWithStatus extends LlmConnection {
  isAuthenticated: boolean;
  isDefault: boolean;
}
