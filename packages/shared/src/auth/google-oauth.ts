/*
 * Signs a source in to Google and later renews its access token. A sign-in settles the scopes and
 * the client, trades the person's consent for tokens, and then uses the new access token to look
 * up the e-mail address. The client travels with the returned credential, so that a later refresh
 * can pass the same pair back in. Sign-in, refresh and the configuration check share one client
 * lookup, so they agree on what counts as configured.
 */
import type { GoogleService } from '@zorva-agent/core';
import * as z from 'zod';
import { oauthSettings } from './oauth-settings.ts';
import { requestJson, requestTokens, type TokenAnswer } from './provider-request.ts';
import { inferGoogleServiceFromUrl } from './provider-services.ts';
import {
  requestTokensWithPkce,
  toCredential,
  type RequestedScopes,
  type SignInRequest,
  type SignInResult,
} from './provider-sign-in.ts';

const scope = (name: string) => `https://www.googleapis.com/auth/${name}`;

const GOOGLE_SERVICE_SCOPES: Record<GoogleService, string[]> = {
  gmail: [scope('gmail.modify'), scope('gmail.compose')],
  calendar: [scope('calendar')],
  drive: [scope('drive')],
  docs: [scope('documents')],
  sheets: [scope('spreadsheets')],
};
/** Requested at every sign-in, so that the application can show the account's e-mail address. */
const EMAIL_SCOPE = scope('userinfo.email');

/** Throws an error with the reason if the sign-in fails. */
export async function startGoogleOAuth(request: SignInRequest): Promise<SignInResult> {
  const { googleOAuthClientId, googleOAuthClientSecret } = request.api;
  // Scopes and client are settled before the first status message, so a configuration error ends
  // the sign-in before anything is requested.
  const { name, scopes } = getGoogleScopes(request);
  const client = findClient(googleOAuthClientId, googleOAuthClientSecret);
  if (!client) {
    throw new Error(
      'Google OAuth not configured. Provide clientId and clientSecret in source config, or set GOOGLE_OAUTH_CLIENT_ID and GOOGLE_OAUTH_CLIENT_SECRET environment variables.',
    );
  }
  request.onStatus(`Starting ${name} OAuth flow...`);
  // Google gives a refresh token only for offline access; without `access_type`, the credential
  // could not be renewed after the access token expires.
  const tokens = await requestTokensWithPkce(request, {
    authUrl: oauthSettings.GOOGLE_AUTH_URL,
    tokenUrl: oauthSettings.GOOGLE_TOKEN_URL,
    client,
    scopes: [...scopes, EMAIL_SCOPE],
    fields: { access_type: 'offline' },
  });
  // Needs the e-mail scope added above. The lookup is awaited, so if its request throws, the whole
  // sign-in fails.
  const email = await getUserEmail(tokens.accessToken);
  request.onStatus(`${name} authentication successful`);
  // The credential includes the client, because only the client that received the tokens can refresh them.
  const { client_id: clientId, client_secret: clientSecret } = client;
  return { credential: { ...toCredential(tokens), clientId, clientSecret }, email };
}

export async function refreshGoogleToken(
  refreshToken: string,
  clientId?: string,
  clientSecret?: string,
): Promise<TokenAnswer> {
  const client = findClient(clientId, clientSecret);
  if (!client) {
    throw new Error(
      'Google OAuth credentials not available for token refresh. Credentials must be stored with the token or set via environment variables.',
    );
  }
  // The spread puts `client_id` and `client_secret` into the form under the names that the token
  // endpoint expects, so the keys that `findClient` returns must not be renamed.
  return requestTokens(oauthSettings.GOOGLE_TOKEN_URL, {
    failure: 'Failed to refresh Google token',
    body: new URLSearchParams({ ...client, grant_type: 'refresh_token', refresh_token: refreshToken }),
  });
}

/**
 * Whether a source can sign in to Google: with the client from its own configuration, or with the application's client.
 */
export function isGoogleOAuthConfigured(clientId?: string, clientSecret?: string): boolean {
  return findClient(clientId, clientSecret) !== null;
}

/** Takes each value from the source's configuration, or else from the environment. */
function findClient(clientId?: string, clientSecret?: string): { client_id: string; client_secret: string } | null {
  // `||` instead of `??` makes an empty string count as missing, so a blank field in the
  // configuration also falls back.
  const client_id = clientId || oauthSettings.GOOGLE_OAUTH_CLIENT_ID;
  const client_secret = clientSecret || oauthSettings.GOOGLE_OAUTH_CLIENT_SECRET;
  return client_id && client_secret ? { client_id, client_secret } : null;
}

function getGoogleScopes({ slug, api }: SignInRequest): RequestedScopes {
  // Explicit scopes win over the service. An empty list has length 0 and falls through, so `[]`
  // with the service `drive` requests the `drive` scope.
  if (api.googleScopes?.length) return { name: 'Google API', scopes: api.googleScopes };
  const service = api.googleService ?? inferGoogleServiceFromUrl(api.baseUrl);
  if (service) return { name: service, scopes: GOOGLE_SERVICE_SCOPES[service] };
  throw new Error(
    `Cannot determine Google service for source '${slug}'. Set googleService ('gmail', 'calendar', or 'drive') in api config.`,
  );
}

async function getUserEmail(accessToken: string): Promise<string | undefined> {
  const answer = await requestJson(oauthSettings.GOOGLE_USERINFO_URL, {
    failure: 'Failed to get user info',
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  // An answer without a text `email` gives undefined instead of an error, so the sign-in still
  // succeeds without an address.
  return z.object({ email: z.string() }).safeParse(answer).data?.email;
}
