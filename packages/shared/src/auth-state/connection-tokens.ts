import type { AgentProvider, CredentialId, LlmConnection, StoredCredential } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { refreshChatGptTokens, refreshClaudeToken, renewThroughRuntime, signInWayOf } from '../auth/index.ts';
import { providerTypeToAgentProvider } from '../config/index.ts';
import { getCredentialManager, type LlmOAuthCredentials } from '../credentials/index.ts';
import { createLogger, joinRunning } from '../utils/index.ts';

const log = createLogger('auth');

// Stores and renews the tokens of connections that use a subscription.

export interface ClaudeTokenResult {
  accessToken: string | null;
  /** Set if the person has to sign in again and the old token came from an older version or another program. */
  migrationRequired?: { reason: 'legacy_token'; message: string };
}

/** The provider that issued the tokens. A refresh token is sent to that provider only. */
interface Subscription {
  name: string;
  provider: AgentProvider;
  /**
   * Refreshes tokens that the application's own OAuth client has received. Returns null if the provider has permanently
   * rejected the refresh token.
   */
  refresh(refreshToken: string): Promise<LlmOAuthCredentials | null>;
  /** The place where earlier versions, which had only one connection, stored the tokens. */
  sharedId?: CredentialId;
}

const CLAUDE: Subscription = {
  name: 'Claude',
  provider: 'anthropic',
  refresh: (token) => refreshClaudeToken(token),
  sharedId: { type: 'claude_oauth' },
};
const CHATGPT: Subscription = {
  name: 'ChatGPT',
  provider: 'openai',
  refresh: (token) => refreshChatGptTokens(token),
};

/** The value for Copilot is null, because GitHub's tokens are never renewed. */
const SUBSCRIPTIONS: Record<AgentProvider, Subscription | null> = { anthropic: CLAUDE, openai: CHATGPT, copilot: null };

const MIGRATION = {
  reason: 'legacy_token',
  message: 'Your Claude authentication needs to be refreshed. Please sign in again.',
} as const;

/** Running renewals, by refresh token. A refresh token works only once, and several connections may share it. */
const renewals = new Map<string, Promise<ClaudeTokenResult>>();

/** Renewed tokens that could not be stored. The key is the old refresh token, which no longer works. */
const unstored = new Map<string, StoredCredential>();

/**
 * Stores the tokens of a sign-in, or an access token that the person typed in. After a sign-in, the connection's setup
 * passes the same access token again without the other tokens. Such a call changes nothing, so the refresh token is
 * kept.
 */
export async function storeOAuthTokens(connectionSlug: string, tokens: LlmOAuthCredentials): Promise<void> {
  const credentials = getCredentialManager();
  const stored = await credentials.getLlmOAuth(connectionSlug);
  if (stored?.accessToken !== tokens.accessToken) await credentials.setLlmOAuth(connectionSlug, tokens);
}

/**
 * Returns the access token of a Claude subscription, and renews it shortly before it expires. The token is null if the
 * person has to sign in again, or if it has expired and the provider cannot be reached. Simultaneous calls share one
 * renewal.
 */
export function getValidClaudeOAuthToken(connectionSlug: string): Promise<ClaudeTokenResult> {
  return findValidToken(CLAUDE, connectionSlug);
}

/**
 * Returns the tokens of a ChatGPT account. Renews them shortly before they expire, or if the stored token is
 * `refusedToken`. Returns null if no other token is available.
 */
export async function getValidChatGptTokens(
  connectionSlug: string,
  refusedToken?: string,
): Promise<LlmOAuthCredentials | null> {
  const { credential } = await find(CHATGPT, connectionSlug);
  const isRefused = refusedToken !== undefined && credential?.value === refusedToken;
  const { accessToken } = await findValidToken(CHATGPT, connectionSlug, isRefused);
  if (!accessToken || accessToken === refusedToken) return null;
  return { accessToken, idToken: (await find(CHATGPT, connectionSlug)).credential?.idToken };
}

/** Call this after the provider has refused the connection's token. Returns whether another token is now available. */
export async function replaceRefusedOAuthToken({ slug, providerType }: LlmConnection): Promise<boolean> {
  const subscription = SUBSCRIPTIONS[providerTypeToAgentProvider(providerType)];
  return subscription !== null && (await findValidToken(subscription, slug, true)).accessToken !== null;
}

async function findValidToken(
  subscription: Subscription,
  connectionSlug: string,
  isRefused = false,
): Promise<ClaudeTokenResult> {
  const { id, credential } = await find(subscription, connectionSlug);
  if (!credential?.value) return { accessToken: null };
  if (!isRefused && !isTokenExpired(credential)) return { accessToken: credential.value };
  const { refreshToken } = credential;
  if (!refreshToken) {
    log.debug('No refresh token available, cannot refresh expired token');
    return { accessToken: null };
  }
  return joinRunning(renewals, refreshToken, () =>
    performTokenRefresh(subscription, connectionSlug, id, credential, refreshToken),
  );
}

async function performTokenRefresh(
  subscription: Subscription,
  connectionSlug: string,
  id: CredentialId,
  credential: StoredCredential,
  refreshToken: string,
): Promise<ClaudeTokenResult> {
  let renewed: StoredCredential;
  try {
    renewed = await renew(subscription, credential, refreshToken);
  } catch (error) {
    log.debug(`Failed to refresh ${subscription.name} OAuth token:`, reasonOf(error));
    return { accessToken: await readToken(subscription, connectionSlug) };
  }

  try {
    const isCurrent = await getCredentialManager().replace(id, refreshToken, renewed);
    unstored.delete(refreshToken);
    // The person has signed in again or signed out during the renewal, so the renewed tokens are dropped.
    if (!isCurrent) return { accessToken: await readToken(subscription, connectionSlug) };
  } catch (error) {
    log.error(`Failed to store the refreshed ${subscription.name} OAuth token:`, error);
    unstored.set(refreshToken, renewed);
  }

  if (renewed.value) return { accessToken: renewed.value };
  // Tokens of our own sign-in are stored with the connection, so they need no migration.
  const isLegacy = id.type === 'claude_oauth' && credential.source !== 'native';
  return { accessToken: null, ...(isLegacy && { migrationRequired: MIGRATION }) };
}

/**
 * Returns the renewed credential. If the provider has permanently rejected the refresh token, the returned credential
 * has an empty value and counts as missing.
 */
async function renew(
  subscription: Subscription,
  credential: StoredCredential,
  refreshToken: string,
): Promise<StoredCredential> {
  const kept = unstored.get(refreshToken);
  if (kept && !isTokenExpired(kept)) return kept;
  const tokens = await refresh(subscription, {
    ...(kept ?? credential),
    refreshToken: kept?.refreshToken ?? refreshToken,
  });
  if (!tokens) {
    log.debug('Token refresh failed - credentials will be cleared');
    // Keeps the refresh token although it is no longer valid. Another instance of the application may have just renewed
    // it. That instance searches for the credential with this old token, to store the new tokens there.
    return { value: '', refreshToken };
  }
  const { accessToken: value, refreshToken: next, expiresAt, idToken } = tokens;
  const end = expiresAt ? new Date(expiresAt).toJSON() : 'never';
  log.debug(`Successfully refreshed ${subscription.name} OAuth token (expires: ${end})`);
  return { ...credential, value, refreshToken: next, expiresAt, ...(idToken && { idToken }), source: 'native' };
}

/** Uses the client that the person signed in with, because only that client may refresh the tokens. */
function refresh(
  subscription: Subscription,
  { value: accessToken, refreshToken, idToken, expiresAt }: StoredCredential & { refreshToken: string },
): Promise<LlmOAuthCredentials | null> {
  const { provider } = subscription;
  if (signInWayOf(provider) !== 'runtime') return subscription.refresh(refreshToken);
  return renewThroughRuntime(provider, { accessToken, refreshToken, idToken, expiresAt });
}

/** Returns the token that is stored now, or null if it has expired. */
async function readToken(subscription: Subscription, connectionSlug: string): Promise<string | null> {
  const { credential } = await find(subscription, connectionSlug);
  return credential?.value && Date.now() < (credential.expiresAt ?? Infinity) ? credential.value : null;
}

/**
 * Returns the connection's own credential. If it has none, returns the credential that versions with only one
 * connection stored.
 */
async function find(
  { sharedId }: Subscription,
  connectionSlug: string,
): Promise<{ id: CredentialId; credential: StoredCredential | null }> {
  const credentials = getCredentialManager();
  const own: CredentialId = { type: 'llm_oauth', connectionSlug };
  const credential = await credentials.get(own);
  if (credential || !sharedId) return { id: own, credential };
  return { id: sharedId, credential: await credentials.get(sharedId) };
}

/** A token without an expiry counts as valid until the provider refuses it. */
function isTokenExpired({ expiresAt }: StoredCredential): boolean {
  return getCredentialManager().isExpired({ expiresAt });
}
