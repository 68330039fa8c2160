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
import { bindingOf, deleteSourceCredentials, type SourceCredential } from './source-credential-places.ts';
import { explainForeignHost, refreshSourceTokens, signInToSource } from './source-sign-in.ts';
import type { OAuthSessionContext } from './types.ts';

const log = createLogger('auth');

export interface SourceSignInResult {
  success: boolean;
  error?: string;
  /** Whose account it is: an e-mail address, or the name of a Slack workspace. */
  email?: string;
}

/** A token is refreshed so long before its end. */
const REFRESH_MARGIN_MS = 5 * 60_000;

const logged: OAuthFlowCallbacks = {
  onStatus: (message) => log.debug(message),
  onError: (message) => log.debug(`Error: ${message}`),
};

let manager: SourceCredentialManager | undefined;

/** The process's one manager. */
export function getSourceCredentialManager(): SourceCredentialManager {
  return (manager ??= new SourceCredentialManager());
}

/** Which credential is a source's, how it comes and how it stays valid. It is kept in the credential store. */
export class SourceCredentialManager {
  readonly #refreshes = new Map<string, Promise<string | null>>();

  async load(source: LoadedSource): Promise<StoredCredential | null> {
    return (await find(source))?.credential ?? null;
  }

  /** Fails for a source without a server: its credential would go to any address that the file names later. */
  async save(source: LoadedSource, credential: StoredCredential): Promise<void> {
    const { config, workspaceRootPath } = source;
    const binding = bindingOf(workspaceRootPath, config);
    if (!binding.origin)
      throw new Error(`Source ${config.slug} is a local program or folder, which takes no credential`);
    const bound: SourceCredential = { ...credential, ...binding };
    return getCredentialManager().set(getCredentialId(source), bound);
  }

  /**
   * Deletes every credential of a source: before the source is deleted, and before a new one is made. They are kept under
   * its slug, which may have been that of a source whose folder somebody removed.
   */
  delete(workspaceRoot: string, slug: string): Promise<void> {
    return deleteSourceCredentials(workspaceRoot, slug);
  }

  /** Null when there is none, or it has expired. */
  async getToken(source: LoadedSource): Promise<string | null> {
    const credential = await this.load(source);
    return credential?.value && !this.isExpired(credential) ? credential.value : null;
  }

  /** Null when there is none, or it has expired. */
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

  /** Also when it expires in a moment. */
  needsRefresh({ expiresAt }: StoredCredential): boolean {
    return expiresAt !== undefined && Date.now() > expiresAt - REFRESH_MARGIN_MS;
  }

  /** Has the person sign in, in the browser. Never fails: the result says what went wrong. */
  async authenticate(
    source: LoadedSource,
    callbacks = logged,
    sessionContext?: OAuthSessionContext,
  ): Promise<SourceSignInResult> {
    const { config, workspaceRootPath } = source;
    try {
      const { credential, account } = await signInToSource(config, callbacks, sessionContext);
      // The browser may have been open for minutes.
      if (loadSourceConfig(workspaceRootPath, config.slug)?.id !== config.id) {
        throw new Error(`Source ${config.slug} was deleted during the sign-in`);
      }
      await this.save(source, credential);
      markSourceAuthenticated(workspaceRootPath, config.slug);
      return { success: true, email: account };
    } catch (error) {
      callbacks.onError(reasonOf(error));
      return { success: false, error: reasonOf(error) };
    }
  }

  /**
   * Gets a new access token, once for all who ask meanwhile. When the provider cannot be asked, the answer is the old one
   * while it lasts, then null. When only a new sign-in helps, it is null and the source is marked. Never fails.
   */
  refresh(source: LoadedSource): Promise<string | null> {
    const key = [source.folderPath, getServerUrl(source.config)?.origin].join('::');
    return joinRunning(this.#refreshes, key, () => this.#refresh(source));
  }

  /** Notes in the source's configuration that it needs a new sign-in, and why. */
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
   * Whether a source without a valid credential gets one once its provider is within reach. Otherwise only a new sign-in
   * helps, and the source is marked.
   */
  async canRecover(source: LoadedSource): Promise<boolean> {
    // A refusal has marked it already, with its reason.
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
      // The one of a newer sign-in, or the old one as long as it lasts.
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

/** A provider that is out of reach, busy or broken may accept the same refresh token later, as may one behind a guard. */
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
  // A person may have typed in a token although the configuration says OAuth.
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
