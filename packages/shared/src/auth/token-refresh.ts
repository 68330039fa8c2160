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

/**
 * The variable that tells a tool server where the main process renews tokens. Its value is the JSON of a
 * `RenewalAddress`.
 */
export const RENEWAL_VARIABLE = 'ZORVA_TOKEN_RENEWAL';

export interface RenewalAddress {
  url: string;
  /** The secret that every request needs. */
  token: string;
}

let isMainProcess = true;

/**
 * Disables refreshing in this process. Tool servers call it, because a refresh token may work only once: two processes
 * must not both send it.
 */
export function leaveRefreshingToMainProcess(): void {
  isMainProcess = false;
}

/**
 * Refreshes the tokens of all sources whose token has expired or expires soon. Never rejects; a source whose refresh
 * fails may have no token.
 */
export async function refreshOAuthTokensIfNeeded(sources: LoadedSource[]): Promise<void> {
  if (!isMainProcess) return;
  // Skips sources that need a new sign-in, because they have no token to refresh.
  const signedIn = sources.filter((source) => isSourceUsable(source) && isOAuthSource(source.config));
  await Promise.all(signedIn.map(ensureFreshToken));
}

/**
 * Renews a token that its server has refused before its time. After this, the caller reads the credential again. It is
 * unchanged if the provider cannot be reached, or if the token is less than a minute old. If the token cannot be
 * renewed, the source is marked, so that the user signs in again.
 */
export async function renewRefusedToken(source: LoadedSource): Promise<void> {
  if (!isMainProcess) return askMainProcess(source.config.slug);
  if (Date.now() - (attempts.get(source.folderPath) ?? 0) < COOLDOWN_MS) return;
  const credentials = getSourceCredentialManager();
  if (await credentials.canRecover(source)) await credentials.refresh(source);
  attempts.set(source.folderPath, Date.now());
}

async function askMainProcess(slug: string): Promise<void> {
  const address = process.env[RENEWAL_VARIABLE];
  if (!address) return;
  const { url, token }: RenewalAddress = JSON.parse(address);
  const request = { method: 'POST', headers: { authorization: `Bearer ${token}` }, body: JSON.stringify(slug) };
  await fetch(url, request).catch(() => {}); // without an answer, the token stays as it is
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
