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

/** Which credential: its type, and the connection, workspace or source it belongs to. */
export interface CredentialId {
  type: CredentialType;
  connectionSlug?: string;
  /** Of a source's credential: the path of the workspace's folder. */
  workspaceId?: string;
  /** The source's slug. */
  sourceId?: string;
}

/** Who has given an MCP server's tokens, and where they are renewed. The MCP server may name another one later. */
export interface TokenIssuer {
  url: string;
  tokenEndpoint: string;
  /** The MCP server, as the issuer knows it. */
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
  /** The only server that gets the secret: somebody may edit the address of a source or connection. */
  origin?: string;
  idToken?: string;
  /** Whether our own sign-in obtained a Claude token, or a command-line tool did. */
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
