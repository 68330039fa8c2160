import type { LlmConnection } from '@zorva-agent/core';
import { getValidClaudeOAuthToken } from '../../auth-state/index.ts';
import { getDefaultLlmConnection, getLlmConnection, hasAnthropicApi } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { ERROR_DEFINITIONS, type ErrorDefinition, NO_CONNECTION } from '../errors/index.ts';

/** Where the runtime finds its model, and as whom it speaks with it. */
export interface ConnectionAccess {
  /** What is undefined here must not come from this process's own environment. */
  env: Record<string, string | undefined>;
  secret?: Secret;
}

/** The runtime takes it from the one variable, or from the open file whose number is in the other. */
export interface Secret {
  variable: 'ANTHROPIC_API_KEY' | 'CLAUDE_CODE_OAUTH_TOKEN';
  fileVariable: 'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR' | 'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR';
  value: string;
}

/** Sent in place of a key to a server that wants none: the runtime does not start without one. */
export const NO_KEY = 'not-needed';

const API_KEY = { variable: 'ANTHROPIC_API_KEY', fileVariable: 'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR' } as const;
const OAUTH_TOKEN = {
  variable: 'CLAUDE_CODE_OAUTH_TOKEN',
  fileVariable: 'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR',
} as const;

/** The runtime obeys these. The user may have them for a command-line tool, with another account or provider. */
const OTHER_ACCESS = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_CUSTOM_HEADERS',
  'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_VERTEX',
];

/** The connection has no credential that can be used, or there is no connection. */
export class CredentialsMissingError extends Error {
  readonly definition: ErrorDefinition;

  constructor(definition = ERROR_DEFINITIONS.invalid_credentials) {
    super(definition.message);
    this.definition = definition;
  }
}

/** To be asked before every start of the runtime: tokens end, and the user may change the connection. */
export async function findConnectionAccess(slug = getDefaultLlmConnection()): Promise<ConnectionAccess> {
  const connection = getLlmConnection(slug ?? '');
  if (!connection) throw new CredentialsMissingError(NO_CONNECTION);
  const baseUrl = connection.baseUrl || undefined;
  // The environment that this process was started with, as it is.
  if (connection.authType === 'environment') return { env: baseUrl ? { ANTHROPIC_BASE_URL: baseUrl } : {} };
  const secret = await findSecret(connection);
  // The runtime would look for another account on this machine.
  if (!secret) throw new CredentialsMissingError();
  const env = { ...Object.fromEntries(OTHER_ACCESS.map((name) => [name, undefined])), ANTHROPIC_BASE_URL: baseUrl };
  return { env, secret };
}

async function findSecret(connection: LlmConnection): Promise<Secret | null> {
  const { slug, providerType, authType, baseUrl } = connection;
  // The key or token of another provider or server must not go to this one.
  if (!hasAnthropicApi(providerType) || !(await getCredentialManager().isForServerOf(connection))) return null;
  if (authType === 'oauth') {
    const { accessToken } = await getValidClaudeOAuthToken(slug);
    return accessToken ? { ...OAUTH_TOKEN, value: accessToken } : null;
  }
  const key = await getCredentialManager().getLlmApiKey(slug);
  // A server of the user's own may want none.
  return key || baseUrl ? { ...API_KEY, value: key ?? NO_KEY } : null;
}
