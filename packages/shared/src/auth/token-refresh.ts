import type { LoadedSource } from '@zorva-agent/core';
import { isOAuthSource, isSourceUsable } from '../sources/index.ts';
import { getSourceCredentialManager } from './source-credential-manager.ts';

/** A provider that hangs delays one turn, not all. */
const COOLDOWN_MS = 60_000;
/** For a token whose end is not known. */
const ASSUMED_LIFE_MS = 60 * 60_000;

/** When a source last asked for a new token, by its folder. */
const attempts = new Map<string, number>();

let mayRefresh = true;

/** For a tool server's process. A provider may take a refresh token only once, so two processes must not both send it. */
export function leaveRefreshingToMainProcess(): void {
  mayRefresh = false;
}

/** Gets new tokens for the sources whose own have ended, or are about to. Never fails: a source may stay without one. */
export async function refreshOAuthTokensIfNeeded(sources: LoadedSource[]): Promise<void> {
  if (!mayRefresh) return;
  // A source that needs a new sign-in has no token to refresh.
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
  // Noted only now, so that calls in the meantime do not pass by, but wait for this refresh.
  attempts.set(source.folderPath, Date.now());
}
