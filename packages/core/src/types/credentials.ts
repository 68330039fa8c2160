export type CredentialType =
  | 'anthropic_api_key'
  | 'claude_oauth'
  | 'llm_api_key'
  | 'llm_oauth'
  | 'llm_iam'
  | 'llm_service_account'
  | 'workspace_oauth'
  | 'source_oauth'
  | 'source_bearer'
  | 'source_apikey'
  | 'source_basic';

/** Identifies a credential by its type, and by the connection, workspace or source that it belongs to. */
export interface CredentialId {
  type: CredentialType;
  connectionSlug?: string;
  /** For a source's credential, this is the path of the workspace's folder. */
  workspaceId?: string;
  /** The source's slug. */
  sourceId?: string;
}

/**
 * The server that issued the tokens for an MCP server, and that renews them. It is stored, so that no other server
 * receives the refresh token, even if the MCP server names another issuer later.
 */
export interface TokenIssuer {
  url: string;
  tokenEndpoint: string;
  /** Identifies the MCP server in each request for tokens, for example "https://mcp.example.com". */
  resource: string;
}

export interface StoredCredential {
  /** The secret itself. */
  value: string;
  refreshToken?: string;
  expiresAt?: number;
  tokenType?: string;
  clientId?: string;
  clientSecret?: string;
  issuer?: TokenIssuer;
  /**
   * The only server that may receive the secret. If somebody changes the address of the source or connection, the new
   * server does not receive the secret.
   */
  origin?: string;
  idToken?: string;
  /** How the application got a Claude token: through its own sign-in, or from a command-line tool. */
  source?: 'native' | 'cli';
  awsAccessKeyId?: string;
  awsRegion?: string;
  awsSessionToken?: string;
  gcpProjectId?: string;
  gcpRegion?: string;
  serviceAccountEmail?: string;
}

export interface CredentialHealthStatus {
  healthy: boolean;
  issues: CredentialHealthIssue[];
}

export interface CredentialHealthIssue {
  type: CredentialHealthIssueType;
  message: string;
  /** The underlying error, when the credential file cannot be used. */
  error?: string;
}

export type CredentialHealthIssueType = 'decryption_failed' | 'file_corrupted' | 'no_default_credentials';
