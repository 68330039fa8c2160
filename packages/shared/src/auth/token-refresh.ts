import type { LoadedSource } from '@zorva-agent/core';
import { isOAuthSource, isSourceUsable } from '../sources/index.ts';
import { getSourceCredentialManager } from './source-credential-manager.ts';

/**
 * The minimum time between two refreshes of a source's token. If the provider does not answer, the user thus waits for
 * it at most once a minute.
 */
const COOLDOWN_MS = 60_000;
/** The assumed lifetime of a token without an expiry. */
const ASSUMED_LIFE_MS = 60 * 60_000;

/** When each source last tried to refresh its token, by the path of its folder. */
const attempts = new Map<string, number>();

let mayRefresh = true;

/**
 * Disables refreshing in this process. Tool servers call it, because a refresh token may work only once: two processes
 * must not both send it.
 */
export function leaveRefreshingToMainProcess(): void {
  mayRefresh = false;
}

/**
 * Refreshes the tokens of all sources whose token has expired or expires soon. Never rejects; a source whose refresh
 * fails may have no token.
 */
export async function refreshOAuthTokensIfNeeded(sources: LoadedSource[]): Promise<void> {
  if (!mayRefresh) return;
  // Skips sources that need a new sign-in, because they have no token to refresh.
  const signedIn = sources.filter((source) => isSourceUsable(source) && isOAuthSource(source.config));
  await Promise.all(signedIn.map(ensureFreshToken));
}

async function ensureFreshToken(source: LoadedSource): Promise<void> {
  const credentials = getSourceCredentialManager();
  const credential = await credentials.load(source);
  if (!credential?.refreshToken) return;
  const isEndKnown = credential.expiresAt !== undefined;
  if (isEndKnown && !credentials.needsRefresh(credential)) return;
  const sinceLast = Date.now() - (attempts.get(source.folderPath) ?? 0);
  if (sinceLast < (isEndKnown ? COOLDOWN_MS : ASSUMED_LIFE_MS)) return;
  await credentials.refresh(source);
  // Set only after the refresh, so that simultaneous calls wait for the refresh instead of skipping it.
  attempts.set(source.folderPath, Date.now());
}
