import type {
  CredentialHealthIssue,
  CredentialHealthStatus,
  CredentialId,
  LlmAuthType,
  LlmConnection,
  LlmProviderType,
  StoredCredential,
} from '@zorva-agent/core';
import { createLogger } from '../utils/index.ts';
import { SecureStorageBackend, type CredentialFilter, type UnusableFile } from './storage.ts';

const log = createLogger('credentials');

export interface LlmOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  /** Milliseconds since the epoch, as everywhere here. */
  expiresAt?: number;
  idToken?: string;
}

export interface ClaudeOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  source?: StoredCredential['source'];
}

export interface WorkspaceOAuthCredentials {
  accessToken: string;
  tokenType?: string;
  clientId?: string;
}

export interface IamCredentials {
  accessKeyId: string;
  secretAccessKey: string;
  region?: string;
  sessionToken?: string;
}

export interface ServiceAccountCredentials {
  serviceAccountJson: string;
  projectId?: string;
  region?: string;
  email?: string;
}

/** An access token counts as expired so long before it is, so that a request made with it still arrives in time. */
const EXPIRY_MARGIN_MS = 5 * 60_000;

let manager: CredentialManager | undefined;

/** The process's one manager. */
export function getCredentialManager(): CredentialManager {
  return (manager ??= new CredentialManager());
}

/**
 * Everything the main process knows of secrets. Reading never fails: without a usable file there are no credentials,
 * and `checkHealth` says why. A setter replaces the whole record; what the caller leaves out is gone.
 */
export class CredentialManager {
  private readonly storage: SecureStorageBackend;

  constructor(storage = new SecureStorageBackend()) {
    this.storage = storage;
  }

  async get(id: CredentialId): Promise<StoredCredential | null> {
    const credential = await this.storage.get(id);
    if (credential) log.debug(`Found ${id.type} in ${this.storage.name}`);
    return credential;
  }

  async set(id: CredentialId, credential: StoredCredential): Promise<void> {
    await this.storage.set(id, credential);
    log.debug(`Saved ${id.type} to ${this.storage.name}`);
  }

  /**
   * Stores what a refresh has brought, unless another credential is there by now: the provider's answer takes a while, and
   * the person may sign in anew or out meanwhile, or another instance of the application refresh. Returns whether it did.
   */
  async replace(id: CredentialId, sentRefreshToken: string, credential: StoredCredential): Promise<boolean> {
    const isReplaced = await this.storage.replace(id, sentRefreshToken, credential);
    if (isReplaced) log.debug(`Saved ${id.type} to ${this.storage.name}`);
    return isReplaced;
  }

  /** Returns whether there was one. */
  async delete(id: CredentialId): Promise<boolean> {
    const isDeleted = await this.storage.delete(id);
    if (isDeleted) log.debug(`Deleted ${id.type} from ${this.storage.name}`);
    return isDeleted;
  }

  list(filter?: CredentialFilter): Promise<CredentialId[]> {
    return this.storage.list(filter);
  }

  /** Deletes the connection's credentials of every type. */
  async deleteLlmCredentials(connectionSlug: string): Promise<void> {
    await this.storage.deleteAll({ connectionSlug });
  }

  /** Source credentials are kept under `credentialScopeOf` the workspace's folder, not under `Workspace.id`. */
  async deleteWorkspaceCredentials(workspaceId: string): Promise<void> {
    await this.storage.deleteAll({ workspaceId });
  }

  async deleteSourceCredentials(workspaceId: string, sourceId: string): Promise<void> {
    await this.storage.deleteAll({ workspaceId, sourceId });
  }

  /** Deletes the credential file, whatever is in it. */
  clearAll(): Promise<void> {
    return this.storage.clearAll();
  }

  async getApiKey(): Promise<string | null> {
    return (await this.getUsable({ type: 'anthropic_api_key' }))?.value ?? null;
  }

  setApiKey(value: string): Promise<void> {
    return this.set({ type: 'anthropic_api_key' }, { value });
  }

  async getClaudeOAuth(): Promise<string | null> {
    return (await this.getUsable({ type: 'claude_oauth' }))?.value ?? null;
  }

  setClaudeOAuth(value: string): Promise<void> {
    return this.set({ type: 'claude_oauth' }, { value });
  }

  async getClaudeOAuthCredentials(): Promise<ClaudeOAuthCredentials | null> {
    const stored = await this.getUsable({ type: 'claude_oauth' });
    if (!stored) return null;
    const { value: accessToken, refreshToken, expiresAt, source } = stored;
    return { accessToken, refreshToken, expiresAt, source };
  }

  setClaudeOAuthCredentials(credentials: ClaudeOAuthCredentials): Promise<void> {
    const { accessToken: value, refreshToken, expiresAt, source } = credentials;
    return this.set({ type: 'claude_oauth' }, { value, refreshToken, expiresAt, source });
  }

  async getWorkspaceOAuth(workspaceId: string): Promise<WorkspaceOAuthCredentials | null> {
    const stored = await this.getUsable({ type: 'workspace_oauth', workspaceId });
    return stored && { accessToken: stored.value, tokenType: stored.tokenType, clientId: stored.clientId };
  }

  setWorkspaceOAuth(workspaceId: string, credentials: WorkspaceOAuthCredentials): Promise<void> {
    const { accessToken: value, tokenType, clientId } = credentials;
    return this.set({ type: 'workspace_oauth', workspaceId }, { value, tokenType, clientId });
  }

  async getLlmApiKey(connectionSlug: string): Promise<string | null> {
    return (await this.getUsable({ type: 'llm_api_key', connectionSlug }))?.value ?? null;
  }

  setLlmApiKey(connectionSlug: string, value: string): Promise<void> {
    return this.set({ type: 'llm_api_key', connectionSlug }, { value });
  }

  async getLlmOAuth(connectionSlug: string): Promise<LlmOAuthCredentials | null> {
    const stored = await this.getUsable({ type: 'llm_oauth', connectionSlug });
    if (!stored) return null;
    const { value: accessToken, refreshToken, expiresAt, idToken } = stored;
    return { accessToken, refreshToken, expiresAt, idToken };
  }

  setLlmOAuth(connectionSlug: string, credentials: LlmOAuthCredentials): Promise<void> {
    const { accessToken: value, refreshToken, expiresAt, idToken } = credentials;
    return this.set({ type: 'llm_oauth', connectionSlug }, { value, refreshToken, expiresAt, idToken });
  }

  async getLlmIamCredentials(connectionSlug: string): Promise<IamCredentials | null> {
    const stored = await this.getUsable({ type: 'llm_iam', connectionSlug });
    if (!stored?.awsAccessKeyId) return null;
    return {
      accessKeyId: stored.awsAccessKeyId,
      secretAccessKey: stored.value,
      region: stored.awsRegion,
      sessionToken: stored.awsSessionToken,
    };
  }

  setLlmIamCredentials(connectionSlug: string, credentials: IamCredentials): Promise<void> {
    return this.set(
      { type: 'llm_iam', connectionSlug },
      {
        value: credentials.secretAccessKey,
        awsAccessKeyId: credentials.accessKeyId,
        awsRegion: credentials.region,
        awsSessionToken: credentials.sessionToken,
      },
    );
  }

  async getLlmServiceAccount(connectionSlug: string): Promise<ServiceAccountCredentials | null> {
    const stored = await this.getUsable({ type: 'llm_service_account', connectionSlug });
    if (!stored) return null;
    return {
      serviceAccountJson: stored.value,
      projectId: stored.gcpProjectId,
      region: stored.gcpRegion,
      email: stored.serviceAccountEmail,
    };
  }

  setLlmServiceAccount(connectionSlug: string, credentials: ServiceAccountCredentials): Promise<void> {
    return this.set(
      { type: 'llm_service_account', connectionSlug },
      {
        value: credentials.serviceAccountJson,
        gcpProjectId: credentials.projectId,
        gcpRegion: credentials.region,
        serviceAccountEmail: credentials.email,
      },
    );
  }

  /** Whether the connection has what it needs to sign in. A server of the user's own may want no key. */
  async canSignIn(connection: LlmConnection): Promise<boolean> {
    const { slug, authType, providerType, baseUrl } = connection;
    if (!(await this.isForServerOf(connection))) return false;
    const isKeyOptional = Boolean(baseUrl) && ['api_key', 'api_key_with_endpoint', 'bearer_token'].includes(authType);
    return isKeyOptional || this.hasLlmCredentials(slug, authType, providerType);
  }

  /**
   * Whether the connection's secret was given for the server that the connection leads to now. Ask this before sending it,
   * because the configuration file may have been edited. True when there is no secret.
   */
  async isForServerOf(connection: LlmConnection): Promise<boolean> {
    const type = connection.authType === 'oauth' ? 'llm_oauth' : 'llm_api_key';
    const origin = (await this.get({ type, connectionSlug: connection.slug }))?.origin;
    return origin === undefined || origin === originOfConnection(connection);
  }

  /** Notes for which server the connection's secrets are, where none is noted. */
  async bindToServer(connection: LlmConnection): Promise<void> {
    for (const type of ['llm_api_key', 'llm_oauth'] as const) {
      const id = { type, connectionSlug: connection.slug };
      const stored = await this.get(id);
      if (!stored || stored.origin) continue;
      const bound = { ...stored, origin: originOfConnection(connection) };
      // The tokens may be renewed meanwhile.
      await (stored.refreshToken ? this.replace(id, stored.refreshToken, bound) : this.set(id, bound));
    }
  }

  /** Whether the secret of that way of signing in is stored, where it has one. */
  async hasLlmCredentials(
    connectionSlug: string,
    authType: LlmAuthType,
    providerType?: LlmProviderType,
  ): Promise<boolean> {
    switch (authType) {
      case 'none':
      case 'environment':
        return true;
      case 'api_key':
      case 'api_key_with_endpoint':
      case 'bearer_token':
        return (await this.getLlmApiKey(connectionSlug)) !== null;
      case 'oauth':
        return this.hasLlmOAuthCredential(connectionSlug, providerType);
      case 'iam_credentials':
        return (await this.getLlmIamCredentials(connectionSlug)) !== null;
      case 'service_account_file':
        return (await this.getLlmServiceAccount(connectionSlug)) !== null;
      default:
        return false; // A configuration file may name what this version does not know.
    }
  }

  /** Also when it expires in a moment. A token that can be refreshed and has no known end counts as expired. */
  isExpired({ expiresAt, refreshToken }: Pick<StoredCredential, 'expiresAt' | 'refreshToken'>): boolean {
    if (expiresAt) return Date.now() > expiresAt - EXPIRY_MARGIN_MS;
    if (refreshToken) log.debug('OAuth token missing expiresAt - treating as expired');
    return Boolean(refreshToken);
  }

  /**
   * Why the user has to sign in again, if so. The connections come from the caller, the default one first, because the
   * configuration stands above this module.
   */
  async checkHealth(findConnections: () => LlmConnection[]): Promise<CredentialHealthStatus> {
    const problem = await this.storage.findProblem();
    if (problem) return statusOf(fileIssue(problem));
    const connections = readConnections(findConnections);
    const canSignIn = await Promise.all(connections.map((connection) => this.canSignIn(connection)));
    const { replacedFile } = this.storage;
    if (replacedFile && canSignIn.includes(false)) return statusOf(fileIssue(replacedFile));
    const [first] = connections;
    if (!first || canSignIn[0]) return statusOf();
    return statusOf({
      type: 'no_default_credentials',
      message: `No credentials found for default connection "${first.name}".`,
    });
  }

  private async hasLlmOAuthCredential(connectionSlug: string, providerType?: LlmProviderType): Promise<boolean> {
    const credentials = await this.getLlmOAuth(connectionSlug);
    if (!credentials || (providerType === 'openai' && !credentials.idToken)) return false;
    return !credentials.expiresAt || !this.isExpired(credentials) || Boolean(credentials.refreshToken);
  }

  /** A record with an empty secret counts as none: the Claude sign-in leaves one when its tokens are refused. */
  private async getUsable(id: CredentialId): Promise<StoredCredential | null> {
    const credential = await this.get(id);
    return credential?.value ? credential : null;
  }
}

/** The server that a connection leads to. A provider's own server goes by the provider's name. */
export function originOfConnection({ baseUrl, providerType }: Pick<LlmConnection, 'baseUrl' | 'providerType'>): string {
  if (!baseUrl) return providerType;
  // An address without "https://" has no origin, and no request can be sent to it.
  return /^https?:/i.test(baseUrl) && URL.canParse(baseUrl) ? new URL(baseUrl).origin : baseUrl;
}

const FILE_ISSUES: Record<UnusableFile['state'], Pick<CredentialHealthIssue, 'type' | 'message'>> = {
  undecryptable: {
    type: 'decryption_failed',
    message: 'Credentials from another machine detected. Please re-authenticate.',
  },
  corrupted: { type: 'file_corrupted', message: 'Credential file is corrupted. Please re-authenticate.' },
  unreadable: { type: 'file_corrupted', message: 'Failed to read credentials. Please re-authenticate.' },
};

function fileIssue({ state, reason }: UnusableFile): CredentialHealthIssue {
  return { ...FILE_ISSUES[state], error: reason };
}

function statusOf(...issues: CredentialHealthIssue[]): CredentialHealthStatus {
  return { healthy: issues.length === 0, issues };
}

function readConnections(find: () => LlmConnection[]): LlmConnection[] {
  try {
    return find();
  } catch (error) {
    log.debug('Skipping connection check - config not available', error);
    return [];
  }
}
