import type { CredentialId, StoredCredential } from '@zorva-agent/core';
import { refreshClaudeToken } from '../auth/index.ts';
import { getCredentialManager, type LlmOAuthCredentials } from '../credentials/index.ts';
import { debug } from '../utils/index.ts';
import { reasonOf } from '../validation/index.ts';

// The tokens of the connections that a person signs in to.

export interface ClaudeTokenResult {
  accessToken: string | null;
  /** Present when the token that is of no use any more came from an older version or another program. */
  migrationRequired?: { reason: 'legacy_token'; message: string };
}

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
  return findValidToken(connectionSlug);
}

/** As above, for a token that the provider has refused before its end. */
export function replaceRefusedClaudeOAuthToken(connectionSlug: string): Promise<ClaudeTokenResult> {
  return findValidToken(connectionSlug, true);
}

async function findValidToken(connectionSlug: string, isRefused = false): Promise<ClaudeTokenResult> {
  const { id, credential } = await find(connectionSlug);
  if (!credential?.value) return { accessToken: null };
  if (!isRefused && !isEnding(credential)) return { accessToken: credential.value };
  const { refreshToken } = credential;
  if (!refreshToken) {
    debug('[auth] No refresh token available, cannot refresh expired token');
    return { accessToken: null };
  }
  const running = renewals.get(refreshToken);
  if (running) return running;
  const renewal = performTokenRefresh(connectionSlug, id, credential, refreshToken);
  renewals.set(refreshToken, renewal);
  return renewal.finally(() => renewals.delete(refreshToken));
}

async function performTokenRefresh(
  connectionSlug: string,
  id: CredentialId,
  credential: StoredCredential,
  refreshToken: string,
): Promise<ClaudeTokenResult> {
  let renewed: StoredCredential;
  try {
    renewed = await renew(credential, refreshToken);
  } catch (error) {
    debug('[auth] Failed to refresh Claude OAuth token:', reasonOf(error));
    return { accessToken: await readToken(connectionSlug) };
  }

  try {
    const isCurrent = await getCredentialManager().replace(id, refreshToken, renewed);
    unstored.delete(refreshToken);
    // Meanwhile the person has signed in anew, or out.
    if (!isCurrent) return { accessToken: await readToken(connectionSlug) };
  } catch (error) {
    console.error('[auth] Failed to store the refreshed Claude OAuth token:', error);
    unstored.set(refreshToken, renewed);
  }

  if (renewed.value) return { accessToken: renewed.value };
  // Our own sign-in keeps its tokens with the connection.
  const isLegacy = id.type === 'claude_oauth' && credential.source !== 'native';
  return { accessToken: null, ...(isLegacy && { migrationRequired: MIGRATION }) };
}

/** Answers a credential without its secret, which counts as none, when the provider refuses for good. */
async function renew(credential: StoredCredential, refreshToken: string): Promise<StoredCredential> {
  const kept = unstored.get(refreshToken);
  if (kept && !isEnding(kept)) return kept;
  const tokens = await refreshClaudeToken(kept?.refreshToken ?? refreshToken);
  if (!tokens) {
    debug('[auth] Token refresh failed - credentials will be cleared');
    // Another instance of the application may have used up the refresh token a moment ago. It finds the place of its
    // new one by it.
    return { value: '', refreshToken };
  }
  const { accessToken: value, refreshToken: next, expiresAt } = tokens;
  const end = expiresAt ? new Date(expiresAt).toJSON() : 'never';
  debug(`[auth] Successfully refreshed Claude OAuth token (expires: ${end})`);
  return { ...credential, value, refreshToken: next, expiresAt, source: 'native' };
}

/** What is stored by now, as long as it lasts. */
async function readToken(connectionSlug: string): Promise<string | null> {
  const { credential } = await find(connectionSlug);
  return credential?.value && Date.now() < (credential.expiresAt ?? Infinity) ? credential.value : null;
}

/** The connection's own credential, else the one of versions that knew a single connection. */
async function find(connectionSlug: string): Promise<{ id: CredentialId; credential: StoredCredential | null }> {
  const credentials = getCredentialManager();
  const own: CredentialId = { type: 'llm_oauth', connectionSlug };
  const credential = await credentials.get(own);
  if (credential) return { id: own, credential };
  const shared: CredentialId = { type: 'claude_oauth' };
  return { id: shared, credential: await credentials.get(shared) };
}

/** A token without a known end is good until the provider refuses it. */
function isEnding({ expiresAt }: StoredCredential): boolean {
  return getCredentialManager().isExpired({ expiresAt });
}
