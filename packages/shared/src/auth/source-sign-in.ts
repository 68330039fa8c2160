import type { FolderSourceConfig, LoadedSource, StoredCredential } from '@zorva-agent/core';
import { signInOf, type SourceSignIn } from '../sources/index.ts';
import { isLoopback } from '../utils/index.ts';
import { refreshGoogleToken, startGoogleOAuth } from './google-oauth.ts';
import { refreshMicrosoftToken, startMicrosoftOAuth } from './microsoft-oauth.ts';
import { oauthSettings } from './oauth-settings.ts';
import { ZorvaOAuth, type OAuthFlowCallbacks } from './oauth.ts';
import type { TokenAnswer } from './provider-request.ts';
import { toCredential, type SignInRequest, type SignInResult } from './provider-sign-in.ts';
import { refreshSlackToken, startSlackOAuth } from './slack-oauth.ts';
import type { OAuthSessionContext } from './types.ts';

/** The session tool for each kind of sign-in. */
export const AUTH_TOOLS = {
  none: null,
  credential: 'source_credential_prompt',
  oauth: 'source_oauth_trigger',
  'oauth-google': 'source_google_oauth_trigger',
  'oauth-slack': 'source_slack_oauth_trigger',
  'oauth-microsoft': 'source_microsoft_oauth_trigger',
} satisfies Record<SourceSignIn['kind'], string | null>;

interface ProviderSignIn {
  name: string;
  hosts(): string[];
  signIn(request: SignInRequest): Promise<SignInResult>;
  refresh(refreshToken: string, clientId?: string, clientSecret?: string): Promise<TokenAnswer>;
}

const PROVIDERS: Record<Extract<SourceSignIn['kind'], `oauth-${string}`>, ProviderSignIn> = {
  'oauth-google': {
    name: 'Google',
    hosts: () => oauthSettings.GOOGLE_API_HOSTS,
    signIn: startGoogleOAuth,
    refresh: refreshGoogleToken,
  },
  'oauth-slack': {
    name: 'Slack',
    hosts: () => oauthSettings.SLACK_API_HOSTS,
    signIn: startSlackOAuth,
    refresh: refreshSlackToken,
  },
  'oauth-microsoft': {
    name: 'Microsoft',
    hosts: () => oauthSettings.MICROSOFT_API_HOSTS,
    signIn: startMicrosoftOAuth,
    refresh: refreshMicrosoftToken,
  },
};

/**
 * Returns why this source must not receive the provider's tokens: its address belongs to another company. Returns null
 * if the address is fine, or if the source needs no such tokens.
 */
export function explainForeignHost(config: FolderSourceConfig): string | null {
  const signIn = signInOf(config);
  if (signIn.kind === 'none' || signIn.kind === 'credential' || signIn.kind === 'oauth') return null;
  const { name, hosts } = PROVIDERS[signIn.kind];
  const url = new URL(signIn.api.baseUrl);
  const isOwnHost = hosts().some((host) => url.hostname === host || url.hostname.endsWith(`.${host}`));
  if (isOwnHost && (url.protocol === 'https:' || isLoopback(url))) return null;
  return `The sign-in with ${name} is only for APIs of ${name}, and ${url.origin} is none. For an API of somebody else, set another "provider" in config.json and use ${AUTH_TOOLS.credential}.`;
}

/** Returns null if the source needs no sign-in. */
export function getAuthToolName({ config }: LoadedSource): string | null {
  return AUTH_TOOLS[signInOf(config).kind];
}

/** Runs the sign-in for this source. Throws an error with the reason if it fails. */
export async function signInToSource(
  config: FolderSourceConfig,
  callbacks: OAuthFlowCallbacks,
  sessionContext?: OAuthSessionContext,
): Promise<SignInResult> {
  const { slug } = config;
  const signIn = signInOf(config);
  if (signIn.kind === 'none' || signIn.kind === 'credential') {
    throw new Error(`Source ${slug} does not use OAuth authentication`);
  }
  const refusal = explainForeignHost(config);
  if (refusal) throw new Error(refusal);
  if (signIn.kind !== 'oauth') {
    return PROVIDERS[signIn.kind].signIn({ slug, api: signIn.api, onStatus: callbacks.onStatus, sessionContext });
  }
  const { tokens, clientId, issuer } = await new ZorvaOAuth(signIn, callbacks, sessionContext).authenticate();
  return { credential: { ...toCredential(tokens), clientId, tokenType: tokens.tokenType, issuer } };
}

/** Returns the credential with new tokens, or null if the source has no refresh token. */
export async function refreshSourceTokens(
  config: FolderSourceConfig,
  credential: StoredCredential,
): Promise<StoredCredential | null> {
  const { refreshToken, clientId, clientSecret, issuer } = credential;
  const signIn = signInOf(config);
  if (!refreshToken || signIn.kind === 'none' || signIn.kind === 'credential') return null;
  if (signIn.kind !== 'oauth') {
    const tokens = await PROVIDERS[signIn.kind].refresh(refreshToken, clientId, clientSecret);
    return { ...credential, ...toCredential({ ...tokens, refreshToken: tokens.refreshToken ?? refreshToken }) };
  }
  if (!clientId) throw new Error('Missing clientId for token refresh');
  const silent = { onStatus: () => {}, onError: () => {} };
  const tokens = await new ZorvaOAuth(signIn, silent).refreshAccessToken(refreshToken, clientId, issuer);
  return { ...credential, ...toCredential(tokens), issuer: tokens.issuer };
}

/** Whether the source still needs a sign-in before it can be used. */
export function sourceNeedsAuthentication({ config }: LoadedSource): boolean {
  return !config.isAuthenticated && signInOf(config).kind !== 'none';
}

/** Returns the enabled sources that still need a sign-in. */
export function getSourcesNeedingAuth(sources: LoadedSource[]): LoadedSource[] {
  return sources.filter((source) => source.config.enabled && sourceNeedsAuthentication(source));
}
