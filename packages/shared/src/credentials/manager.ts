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
  /** In milliseconds since the epoch, like every time in this file. */
  expiresAt?: number;
  idToken?: string;
}

interface ClaudeOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  source?: StoredCredential['source'];
}

interface WorkspaceOAuthCredentials {
  accessToken: string;
  tokenType?: string;
  clientId?: string;
}

interface IamCredentials {
  accessKeyId: string;
  secretAccessKey: string;
  region?: string;
  sessionToken?: string;
}

interface ServiceAccountCredentials {
  serviceAccountJson: string;
  projectId?: string;
  region?: string;
  email?: string;
}

/**
 * Access tokens count as expired this long before they really expire, so that a request with the token still arrives in
 * time.
 */
const EXPIRY_MARGIN_MS = 5 * 60_000;

let manager: CredentialManager | undefined;

/** Returns the only manager of this process. */
export function getCredentialManager(): CredentialManager {
  return (manager ??= new CredentialManager());
}

/**
 * Reads and stores all secrets of the main process. Reading never throws: without a usable file there are no
 * credentials, and `checkHealth` reports the reason. A setter replaces the whole record, including fields that the
 * caller omits.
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
   * Stores the result of a token refresh. Stores nothing if the credential has changed while the provider answered,
   * because the person may have signed in again or signed out, or another instance of the application may have
   * refreshed the token too. Returns whether the result was stored.
   */
  async replace(id: CredentialId, sentRefreshToken: string, credential: StoredCredential): Promise<boolean> {
    const isReplaced = await this.storage.replace(id, sentRefreshToken, credential);
    if (isReplaced) log.debug(`Saved ${id.type} to ${this.storage.name}`);
    return isReplaced;
  }

  /** Returns whether the credential existed. */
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

  /**
   * Deletes the credentials that are stored under this id. Credentials of sources are stored under the result of
   * `credentialScopeOf`, and not under `Workspace.id`.
   */
  async deleteWorkspaceCredentials(workspaceId: string): Promise<void> {
    await this.storage.deleteAll({ workspaceId });
  }

  async deleteSourceCredentials(workspaceId: string, sourceId: string): Promise<void> {
    await this.storage.deleteAll({ workspaceId, sourceId });
  }

  /** Deletes the credential file, even if it cannot be read. */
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

  /** Whether the connection has everything it needs to sign in. The key is optional for a server of the user's own. */
  async canSignIn(connection: LlmConnection): Promise<boolean> {
    const { slug, authType, providerType, baseUrl } = connection;
    if (!(await this.isForServerOf(connection))) return false;
    const isKeyOptional = Boolean(baseUrl) && ['api_key', 'api_key_with_endpoint', 'bearer_token'].includes(authType);
    return isKeyOptional || this.hasLlmCredentials(slug, authType, providerType);
  }

  /**
   * Whether the connection's secret was entered for the server that the connection uses now. Check this before sending
   * the secret, because somebody may have edited the address in the configuration file. True if there is no secret.
   */
  async isForServerOf(connection: LlmConnection): Promise<boolean> {
    const type = connection.authType === 'oauth' ? 'llm_oauth' : 'llm_api_key';
    const origin = (await this.get({ type, connectionSlug: connection.slug }))?.origin;
    return origin === undefined || origin === originOfConnection(connection);
  }

  /**
   * Earlier versions did not store which server a secret was entered for. Adds the connection's current server to
   * secrets without this information.
   */
  async bindToServer(connection: LlmConnection): Promise<void> {
    for (const type of ['llm_api_key', 'llm_oauth'] as const) {
      const id = { type, connectionSlug: connection.slug };
      const stored = await this.get(id);
      if (!stored || stored.origin) continue;
      const bound = { ...stored, origin: originOfConnection(connection) };
      // The tokens may have been refreshed since they were read. `replace` then keeps the new tokens, while `set` would
      // overwrite them with the old ones.
      await (stored.refreshToken ? this.replace(id, stored.refreshToken, bound) : this.set(id, bound));
    }
  }

  /** Whether the secret that this `authType` needs is stored. Also true if it needs none. */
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
        return false; // The configuration file may contain a value of a newer version.
    }
  }

  /**
   * True also for a token that expires soon. A token that can be refreshed counts as expired if its expiry is unknown.
   */
  isExpired({ expiresAt, refreshToken }: Pick<StoredCredential, 'expiresAt' | 'refreshToken'>): boolean {
    if (expiresAt) return Date.now() > expiresAt - EXPIRY_MARGIN_MS;
    if (refreshToken) log.debug('OAuth token missing expiresAt - treating as expired');
    return Boolean(refreshToken);
  }

  /**
   * Returns the reasons why the user has to sign in again. The caller passes the connections, the default one first,
   * because this module cannot import the configuration.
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

  /**
   * Ignores records with an empty secret. Such a record remains when the provider has refused the tokens of a Claude
   * sign-in.
   */
  private async getUsable(id: CredentialId): Promise<StoredCredential | null> {
    const credential = await this.get(id);
    return credential?.value ? credential : null;
  }
}

/** Returns the server that a connection uses. For a provider's own server this is the provider's name. */
export function originOfConnection({ baseUrl, providerType }: Pick<LlmConnection, 'baseUrl' | 'providerType'>): string {
  if (!baseUrl) return providerType;
  // An address without "http://" or "https://" has no origin. No request can be sent to it, so the text itself is
  // returned.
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
