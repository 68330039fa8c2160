import type {
  CredentialId,
  CredentialType,
  FolderSourceConfig,
  LoadedSource,
  StoredCredential,
} from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { credentialScopeOf, getCredentialManager } from '../credentials/index.ts';
import {
  getServerUrl,
  isOAuthSource,
  loadSourceConfig,
  markSourceAuthenticated,
  saveSourceConfig,
  signInOf,
} from '../sources/index.ts';
import { createLogger, joinRunning } from '../utils/index.ts';
import { toApiCredential, type ApiCredential } from './api-credential.ts';
import type { OAuthFlowCallbacks } from './oauth.ts';
import { ProviderError } from './provider-request.ts';
import type { SignedInAccount } from './provider-sign-in.ts';
import {
  bindingOf,
  deleteSourceCredentials,
  findFormerValue,
  type SourceCredential,
} from './source-credential-places.ts';
import { explainForeignHost, refreshSourceTokens, signInToSource } from './source-sign-in.ts';
import type { OAuthSessionContext } from './types.ts';

const log = createLogger('auth');

export interface SourceSignInResult extends SignedInAccount {
  success: boolean;
  error?: string;
}

/** Tokens are refreshed this long before they expire. */
const REFRESH_MARGIN_MS = 5 * 60_000;

const logged: OAuthFlowCallbacks = {
  onStatus: (message) => log.debug(message),
  onError: (message) => log.debug(`Error: ${message}`),
};

let manager: SourceCredentialManager | undefined;

/** Returns the only manager of this process. */
export function getSourceCredentialManager(): SourceCredentialManager {
  return (manager ??= new SourceCredentialManager());
}

/** Finds, stores and refreshes the credentials of sources. They are kept in the credential store. */
export class SourceCredentialManager {
  readonly #refreshes = new Map<string, Promise<string | null>>();

  async load(source: LoadedSource): Promise<StoredCredential | null> {
    return (await find(source))?.credential ?? null;
  }

  /**
   * Throws if the source has no server address. Otherwise the credential would be sent to any address that somebody
   * adds to the source's file later.
   */
  async save(source: LoadedSource, credential: StoredCredential): Promise<void> {
    const { config, workspaceRootPath } = source;
    const binding = bindingOf(workspaceRootPath, config);
    if (!binding.origin)
      throw new Error(`Source ${config.slug} is a local program or folder, which takes no credential`);
    const id = getCredentialId(source);
    const formerValue = await findFormerValue(workspaceRootPath, id);
    const bound: SourceCredential = { ...credential, ...binding, formerValue };
    await getCredentialManager().set(id, bound);
  }

  /**
   * Deletes every credential of a source. Called before a source is deleted, and also before one is created.
   * Credentials are stored by slug, so an earlier source with the same slug may have left credentials behind.
   */
  delete(workspaceRoot: string, slug: string): Promise<void> {
    return deleteSourceCredentials(workspaceRoot, slug);
  }

  /** Returns null if there is no token, or if it has expired. */
  async getToken(source: LoadedSource): Promise<string | null> {
    const credential = await this.load(source);
    return credential?.value && !this.isExpired(credential) ? credential.value : null;
  }

  /** Returns null if there is no credential, or if it has expired. */
  async getApiCredential(source: LoadedSource): Promise<ApiCredential | null> {
    const { config } = source;
    const stored = await this.getToken(source);
    return stored ? toApiCredential(stored, config.type === 'api' ? config.api : {}) : null;
  }

  async hasValidCredentials(source: LoadedSource): Promise<boolean> {
    return (await this.getToken(source)) !== null;
  }

  isExpired({ expiresAt }: StoredCredential): boolean {
    return expiresAt !== undefined && Date.now() > expiresAt;
  }

  /** True also for a token that expires soon. */
  needsRefresh({ expiresAt }: StoredCredential): boolean {
    return expiresAt !== undefined && Date.now() > expiresAt - REFRESH_MARGIN_MS;
  }

  /** Signs the person in, in the browser. Never rejects: the result contains the error. */
  async authenticate(
    source: LoadedSource,
    callbacks = logged,
    sessionContext?: OAuthSessionContext,
  ): Promise<SourceSignInResult> {
    const { config, workspaceRootPath } = source;
    try {
      const { credential, ...account } = await signInToSource(config, callbacks, sessionContext);
      // The sign-in may have taken minutes, and the source may have been deleted or replaced during this time.
      if (loadSourceConfig(workspaceRootPath, config.slug)?.id !== config.id) {
        throw new Error(`Source ${config.slug} was deleted during the sign-in`);
      }
      await this.save(source, credential);
      markSourceAuthenticated(workspaceRootPath, config.slug);
      return { success: true, ...account };
    } catch (error) {
      callbacks.onError(reasonOf(error));
      return { success: false, error: reasonOf(error) };
    }
  }

  /**
   * Refreshes the access token. Simultaneous calls share one request. If the provider cannot be reached, returns the
   * old token until it expires, and null after that. If the person has to sign in again, returns null and marks the
   * source. Never rejects.
   */
  refresh(source: LoadedSource): Promise<string | null> {
    const key = [source.folderPath, getServerUrl(source.config)?.origin].join('::');
    return joinRunning(this.#refreshes, key, () => this.#refresh(source));
  }

  /** Stores in the source's configuration that it needs a new sign-in, and the reason. */
  markSourceNeedsReauth({ config: { slug }, workspaceRootPath }: LoadedSource, message: string): void {
    try {
      const config = loadSourceConfig(workspaceRootPath, slug);
      if (!config) return;
      saveSourceConfig(workspaceRootPath, {
        ...config,
        isAuthenticated: false,
        connectionStatus: 'needs_auth',
        connectionError: message,
      });
    } catch (error) {
      log.debug(`Failed to mark ${slug} as needing re-auth:`, error);
    }
  }

  /**
   * Call this for a source without a valid token. Returns true if it has a refresh token, because it then gets a new
   * token as soon as the provider can be reached. If it has none, marks the source, because the person has to sign in
   * again.
   */
  async canRecover(source: LoadedSource): Promise<boolean> {
    // The source is already marked. Returns early, so that the stored reason is not replaced with a less exact one.
    if (!loadSourceConfig(source.workspaceRootPath, source.config.slug)?.isAuthenticated) return false;
    if ((await this.load(source))?.refreshToken) return true;
    this.markSourceNeedsReauth(source, 'Token missing or expired');
    return false;
  }

  async #refresh(source: LoadedSource): Promise<string | null> {
    const { config } = source;
    const found = await find(source);
    if (!found?.credential.refreshToken) return null;
    const { id, credential } = found;
    const { refreshToken } = found.credential;
    const lacksClient = config.type === 'mcp' && !credential.clientId;
    const obstacle = lacksClient ? 'Missing clientId for token refresh' : explainForeignHost(config);
    if (obstacle) {
      this.markSourceNeedsReauth(source, obstacle);
      return null;
    }

    const credentials = getCredentialManager();
    let renewed: StoredCredential | null;
    try {
      renewed = await refreshSourceTokens(config, credential);
    } catch (error) {
      const reason = `Token refresh failed: ${reasonOf(error)}`;
      log.debug(`${config.slug}: ${reason}`);
      if (needsNewSignIn(error) && (await credentials.get(id))?.refreshToken === refreshToken) {
        this.markSourceNeedsReauth(source, reason);
        return null;
      }
      // The person may have signed in again during the refresh. Returns that newer token, or the old one until it
      // expires.
      return this.getToken(source);
    }
    if (!renewed) return null;

    try {
      await credentials.replace(id, refreshToken, renewed);
    } catch (error) {
      log.error(`Failed to store the new token of ${config.slug}:`, error);
    }
    return renewed.value;
  }
}

/**
 * Whether the provider has rejected the refresh token. Other failures may be temporary: a provider that is unreachable,
 * busy or failing, or a proxy that blocks the request with 403.
 */
function needsNewSignIn(error: unknown): boolean {
  if (!(error instanceof ProviderError)) return false;
  const { status, code = '' } = error;
  if (status === undefined) return /^(invalid|token)_/.test(code);
  return status === 400 || status === 401 || (status === 403 && code !== '');
}

async function find(source: LoadedSource) {
  const { config } = source;
  if (signInOf(config).kind === 'none') return null;
  const own = getCredentialId(source);
  const types = [own.type];
  // Also looks for a credential of the other type, because the person may have typed in a token although the
  // configuration says OAuth.
  if (config.type === 'mcp') types.push(own.type === 'source_oauth' ? 'source_bearer' : 'source_oauth');
  const origin = getServerUrl(config)?.origin;
  for (const type of types) {
    const id = { ...own, type };
    const credential: SourceCredential | null = await getCredentialManager().get(id);
    if (credential?.value && credential.origin === origin) return { id, credential };
  }
  return null;
}

function getCredentialId({ config, workspaceRootPath }: LoadedSource): CredentialId {
  return { type: credentialTypeOf(config), workspaceId: credentialScopeOf(workspaceRootPath), sourceId: config.slug };
}

function credentialTypeOf(config: FolderSourceConfig): CredentialType {
  const signIn = signInOf(config);
  const authType = signIn.kind === 'credential' && signIn.authType;
  if (authType === 'bearer' || authType === 'basic') return `source_${authType}`;
  return config.type === 'api' && !isOAuthSource(config) ? 'source_apikey' : 'source_oauth';
}
