import type { LlmConnection } from '@zorva-agent/core';
import { getValidClaudeOAuthToken } from '../../auth-state/index.ts';
import { getDefaultLlmConnection, getLlmConnection, hasAnthropicApi } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { ERROR_DEFINITIONS, type ErrorDefinition, NO_CONNECTION } from '../errors/index.ts';

/** The address of the model's server, and the credential for it. */
export interface ConnectionAccess {
  /** An undefined value removes the variable from the environment that the runtime inherits. */
  env: Record<string, string | undefined>;
  secret?: Secret;
}

/** The runtime reads the secret from `variable`, or from the open file whose descriptor is in `fileVariable`. */
export interface Secret {
  variable: 'ANTHROPIC_API_KEY' | 'CLAUDE_CODE_OAUTH_TOKEN';
  fileVariable: 'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR' | 'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR';
  value: string;
}

/** Sent as the key to a server that needs none, because the runtime does not start without a key. */
export const NO_KEY = 'not-needed';

const API_KEY = { variable: 'ANTHROPIC_API_KEY', fileVariable: 'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR' } as const;
const OAUTH_TOKEN = {
  variable: 'CLAUDE_CODE_OAUTH_TOKEN',
  fileVariable: 'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR',
} as const;

/**
 * Variables that the runtime must not inherit, because it would use them instead of the connection. The user may have
 * set them for a command-line tool with another account or provider.
 */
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

/** Thrown when the connection has no usable credential or does not exist. */
export class CredentialsMissingError extends Error {
  readonly definition: ErrorDefinition;

  constructor(definition = ERROR_DEFINITIONS.invalid_credentials) {
    super(definition.message);
    this.definition = definition;
  }
}

/**
 * Returns the server's address and the credential of a connection. Call this before every start of the runtime, because
 * tokens expire and the user can change the connection.
 */
export async function findConnectionAccess(slug = getDefaultLlmConnection()): Promise<ConnectionAccess> {
  const connection = getLlmConnection(slug ?? '');
  if (!connection) throw new CredentialsMissingError(NO_CONNECTION);
  const baseUrl = connection.baseUrl || undefined;
  // Adds no credentials, because the runtime inherits them with the environment of this process.
  if (connection.authType === 'environment') return { env: baseUrl ? { ANTHROPIC_BASE_URL: baseUrl } : {} };
  const secret = await findSecret(connection);
  // Without a secret, the runtime would look for another account on this machine.
  if (!secret) throw new CredentialsMissingError();
  const env = { ...Object.fromEntries(OTHER_ACCESS.map((name) => [name, undefined])), ANTHROPIC_BASE_URL: baseUrl };
  return { env, secret };
}

async function findSecret(connection: LlmConnection): Promise<Secret | null> {
  const { slug, providerType, authType, baseUrl } = connection;
  // The credential of another provider or server must not be sent to this one.
  if (!hasAnthropicApi(providerType) || !(await getCredentialManager().isForServerOf(connection))) return null;
  if (authType === 'oauth') {
    const { accessToken } = await getValidClaudeOAuthToken(slug);
    return accessToken ? { ...OAUTH_TOKEN, value: accessToken } : null;
  }
  const key = await getCredentialManager().getLlmApiKey(slug);
  // A server that the user has set up, for example on this computer, may need no key.
  return key || baseUrl ? { ...API_KEY, value: key ?? NO_KEY } : null;
}
