/*
 * Signs a person in to Microsoft Graph with an authorization code and PKCE, and renews the tokens
 * later. The scopes and the client id are settled first, so a source without them fails before the
 * first status line. The new access token is then used once to read the account's e-mail address,
 * and nothing is kept here between calls.
 */
import type { MicrosoftService } from '@zorva-agent/core';
import * as z from 'zod';
import { oauthSettings } from './oauth-settings.ts';
import { requestJson, requestTokens, type TokenAnswer } from './provider-request.ts';
import { inferMicrosoftServiceFromUrl } from './provider-services.ts';
import {
  requestTokensWithPkce,
  toCredential,
  type RequestedScopes,
  type SignInRequest,
  type SignInResult,
} from './provider-sign-in.ts';

const permission = (name: string) => `https://graph.microsoft.com/${name}`;

const MICROSOFT_SERVICE_SCOPES: Record<MicrosoftService, string[]> = {
  outlook: [permission('Mail.ReadWrite'), permission('Mail.Send')],
  'microsoft-calendar': [permission('Calendars.ReadWrite')],
  onedrive: [permission('Files.ReadWrite')],
  teams: [permission('Chat.ReadWrite'), permission('ChannelMessage.Send')],
  sharepoint: [permission('Sites.ReadWrite.All')],
};
/**
 * Requested at every sign-in. "User.Read" gives access to the account's e-mail address, "offline_access" to a refresh
 * token.
 */
const COMMON_SCOPES = [permission('User.Read'), 'offline_access'];

/** Throws an error with the reason if the sign-in fails. */
export async function startMicrosoftOAuth(request: SignInRequest): Promise<SignInResult> {
  const { name, scopes } = getMicrosoftScopes(request);
  const client = getClient();
  request.onStatus(`Starting ${name} OAuth flow...`);
  const tokens = await requestTokensWithPkce(request, {
    authUrl: oauthSettings.MICROSOFT_AUTH_URL,
    tokenUrl: oauthSettings.MICROSOFT_TOKEN_URL,
    client,
    scopes: [...scopes, ...COMMON_SCOPES],
    fields: { response_mode: 'query' },
  });
  // Comes after the exchange because it needs the access token. If this request fails, the whole
  // sign-in fails and the tokens are dropped.
  const email = await getUserEmail(tokens.accessToken);
  request.onStatus(`${name} authentication successful`);
  return { credential: toCredential(tokens), email };
}

export async function refreshMicrosoftToken(refreshToken: string): Promise<TokenAnswer> {
  return requestTokens(oauthSettings.MICROSOFT_TOKEN_URL, {
    failure: 'Failed to refresh Microsoft token',
    body: new URLSearchParams({ ...getClient(), grant_type: 'refresh_token', refresh_token: refreshToken }),
  });
}

export function isMicrosoftOAuthConfigured(): boolean {
  return Boolean(oauthSettings.MICROSOFT_OAUTH_CLIENT_ID);
}

/**
 * Both the sign-in and the refresh identify the application by this id alone, without a client
 * secret. The error is thrown before a token request is made.
 */
function getClient(): { client_id: string } {
  const { MICROSOFT_OAUTH_CLIENT_ID: client_id = '' } = oauthSettings;
  if (isMicrosoftOAuthConfigured()) return { client_id };
  throw new Error('Microsoft OAuth not configured. Set MICROSOFT_OAUTH_CLIENT_ID environment variable.');
}

function getMicrosoftScopes({ slug, api }: SignInRequest): RequestedScopes {
  // Scopes listed in the source win over its service, and an empty list counts as not set. For
  // example, [] together with the service 'teams' gives the two Teams permissions.
  if (api.microsoftScopes?.length) return { name: 'Microsoft API', scopes: api.microsoftScopes };
  const service = api.microsoftService ?? inferMicrosoftServiceFromUrl(api.baseUrl);
  if (service) return { name: service, scopes: MICROSOFT_SERVICE_SCOPES[service] };
  throw new Error(
    `Cannot determine Microsoft service for source '${slug}'. Set microsoftService ('outlook', 'microsoft-calendar', 'onedrive', 'teams', or 'sharepoint') in api config.`,
  );
}

async function getUserEmail(accessToken: string): Promise<string> {
  const answer = await requestJson(oauthSettings.MICROSOFT_GRAPH_ME_URL, {
    failure: 'Failed to get user info from Microsoft Graph',
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  const text = z.string().nullish();
  const { data } = z.object({ mail: text, userPrincipalName: text }).safeParse(answer);
  // Uses || so that an empty mail also falls back to the principal name. An answer of another
  // shape gives 'unknown' instead of an error.
  return data?.mail || data?.userPrincipalName || 'unknown';
}
