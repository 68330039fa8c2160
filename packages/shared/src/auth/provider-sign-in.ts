import type { ApiSourceConfig, StoredCredential } from '@zorva-agent/core';
import { buildOAuthDeeplinkUrl } from './callback-page.ts';
import { createCallbackServer } from './callback-server.ts';
import { openUrl } from './open-url.ts';
import { generatePKCE, generateState } from './pkce.ts';
import { requestTokens, type TokenAnswer } from './provider-request.ts';
import type { OAuthSessionContext } from './types.ts';

// What the sign-ins to Google, Slack and Microsoft have in common.

export interface SignInRequest {
  /** The slug of the source that needs the sign-in. */
  slug: string;
  api: ApiSourceConfig;
  onStatus: (message: string) => void;
  sessionContext?: OAuthSessionContext;
}

/** The account that has signed in, as far as the provider names it. */
export interface SignedInAccount {
  email?: string;
  /** The name of the account's workspace at the provider, such as a Slack workspace. */
  workspace?: string;
}

export interface SignInResult extends SignedInAccount {
  credential: StoredCredential;
}

/** The scopes that a sign-in requests, and their name for status messages. */
export interface RequestedScopes {
  name: string;
  scopes: readonly string[];
}

interface ConsentPage {
  authUrl: string;
  /** The query fields of the consent page's address, besides `redirect_uri` and `state`. */
  fields: Record<string, string>;
  /** Returns the redirect address for a provider that cannot redirect to this machine directly. */
  toRedirectUri?: (port: number) => string;
}

interface PkceFlow {
  authUrl: string;
  tokenUrl: string;
  client: { client_id: string; client_secret?: string };
  scopes: readonly string[];
  /** Further fields for this provider's consent page. */
  fields: Record<string, string>;
}

/** Signs a person in with PKCE (RFC 7636). */
export async function requestTokensWithPkce(
  request: SignInRequest,
  { authUrl, tokenUrl, client, scopes, fields }: PkceFlow,
): Promise<TokenAnswer> {
  const { verifier, challenge } = generatePKCE();
  const { code, redirectUri } = await requestAuthorizationCode(request, {
    authUrl,
    fields: {
      client_id: client.client_id,
      response_type: 'code',
      scope: [...new Set(scopes)].join(' '),
      code_challenge: challenge,
      code_challenge_method: 'S256',
      prompt: 'consent',
      ...fields,
    },
  });
  return requestTokens(tokenUrl, {
    failure: 'Token exchange failed',
    body: new URLSearchParams({
      ...client,
      code,
      code_verifier: verifier,
      grant_type: 'authorization_code',
      redirect_uri: redirectUri,
    }),
  });
}

/**
 * Asks the person for consent in the browser. Returns the redirect address too, because the provider expects it again
 * with the code.
 */
export async function requestAuthorizationCode(
  { sessionContext }: SignInRequest,
  { authUrl, fields, toRedirectUri }: ConsentPage,
): Promise<{ code: string; redirectUri: string }> {
  const state = generateState();
  const server = await createCallbackServer({ state, deeplinkUrl: buildOAuthDeeplinkUrl(sessionContext) });
  try {
    const redirectUri = toRedirectUri?.(server.port) ?? server.redirectUri;
    await openUrl(authUrl, { ...fields, redirect_uri: redirectUri, state });
    const { code, error, error_description } = (await server.promise).query;
    if (error) throw new Error(error_description || error);
    if (!code) throw new Error('No authorization code received');
    return { code, redirectUri };
  } finally {
    server.close();
  }
}

export function toCredential({ accessToken, refreshToken, expiresAt }: TokenAnswer): StoredCredential {
  return { value: accessToken, refreshToken, expiresAt };
}
