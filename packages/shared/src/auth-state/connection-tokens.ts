import type { AgentProvider, CredentialId, LlmConnection, StoredCredential } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { refreshChatGptTokens, refreshClaudeToken, renewThroughRuntime, signInWayOf } from '../auth/index.ts';
import { providerTypeToAgentProvider } from '../config/index.ts';
import { getCredentialManager, type LlmOAuthCredentials } from '../credentials/index.ts';
import { createLogger, joinRunning } from '../utils/index.ts';

const log = createLogger('auth');

// The tokens of the connections that a person signs in to.

export interface ClaudeTokenResult {
  accessToken: string | null;
  /** Present when the token that is of no use any more came from an older version or another program. */
  migrationRequired?: { reason: 'legacy_token'; message: string };
}

/** Whose tokens they are. A refresh token goes to that provider only. */
interface Subscription {
  name: string;
  provider: AgentProvider;
  /** For a client of our own. Null when the provider refuses for good. */
  refresh(refreshToken: string): Promise<LlmOAuthCredentials | null>;
  /** Where versions that knew a single connection kept them. */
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

/** GitHub's tokens have no renewal. */
const SUBSCRIPTIONS: Record<AgentProvider, Subscription | null> = { anthropic: CLAUDE, openai: CHATGPT, copilot: null };

const MIGRATION = {
  reason: 'legacy_token',
  message: 'Your Claude authentication needs to be refreshed. Please sign in again.',
} as const;

/** By refresh token, which is good for one use. Connections without tokens of their own may share one. */
const renewals = new Map<string, Promise<ClaudeTokenResult>>();

/** What could not be stored, by the refresh token that it was got with. That one is used up. */
const unstored = new Map<string, StoredCredential>();

/**
 * Keeps the tokens of a sign-in, or an access token that a person typed in. After a sign-in, the set-up of the connection
 * brings the same access token once more, alone: what is stored with it stays.
 */
export async function storeOAuthTokens(connectionSlug: string, tokens: LlmOAuthCredentials): Promise<void> {
  const credentials = getCredentialManager();
  const stored = await credentials.getLlmOAuth(connectionSlug);
  if (stored?.accessToken !== tokens.accessToken) await credentials.setLlmOAuth(connectionSlug, tokens);
}

/**
 * The access token of a Claude subscription, renewed when it is about to end. Null when only a new sign-in helps, or when
 * the old one has ended and the provider cannot be asked. All who ask meanwhile share the answer.
 */
export function getValidClaudeOAuthToken(connectionSlug: string): Promise<ClaudeTokenResult> {
  return findValidToken(CLAUDE, connectionSlug);
}

/**
 * The tokens of a ChatGPT account, renewed when they are about to end, or when the stored one is the refused one. Null when
 * there are no others.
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

/** The provider has refused the connection's token, of whichever kind. Returns whether there is one to try now. */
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
    // Meanwhile the person has signed in anew, or out.
    if (!isCurrent) return { accessToken: await readToken(subscription, connectionSlug) };
  } catch (error) {
    log.error(`Failed to store the refreshed ${subscription.name} OAuth token:`, error);
    unstored.set(refreshToken, renewed);
  }

  if (renewed.value) return { accessToken: renewed.value };
  // Our own sign-in keeps its tokens with the connection.
  const isLegacy = id.type === 'claude_oauth' && credential.source !== 'native';
  return { accessToken: null, ...(isLegacy && { migrationRequired: MIGRATION }) };
}

/** Returns a credential without its secret, which counts as none, when the provider refuses for good. */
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
    // Another instance of the application may have used up the refresh token a moment ago. It finds the place of its
    // new one by it.
    return { value: '', refreshToken };
  }
  const { accessToken: value, refreshToken: next, expiresAt, idToken } = tokens;
  const end = expiresAt ? new Date(expiresAt).toJSON() : 'never';
  log.debug(`Successfully refreshed ${subscription.name} OAuth token (expires: ${end})`);
  return { ...credential, value, refreshToken: next, expiresAt, ...(idToken && { idToken }), source: 'native' };
}

/** As the client that the person has signed in with: no other one may. */
function refresh(
  subscription: Subscription,
  { value: accessToken, refreshToken, idToken, expiresAt }: StoredCredential & { refreshToken: string },
): Promise<LlmOAuthCredentials | null> {
  const { provider } = subscription;
  if (signInWayOf(provider) !== 'runtime') return subscription.refresh(refreshToken);
  return renewThroughRuntime(provider, { accessToken, refreshToken, idToken, expiresAt });
}

/** What is stored by now, as long as it lasts. */
async function readToken(subscription: Subscription, connectionSlug: string): Promise<string | null> {
  const { credential } = await find(subscription, connectionSlug);
  return credential?.value && Date.now() < (credential.expiresAt ?? Infinity) ? credential.value : null;
}

/** The connection's own credential, else the one of versions that knew a single connection. */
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

/** A token without a known end is good until the provider refuses it. */
function isTokenExpired({ expiresAt }: StoredCredential): boolean {
  return getCredentialManager().isExpired({ expiresAt });
}
