/*
 * Signs a person in to Slack and renews the tokens. A sign-in settles scopes, client and relay
 * first, then gets a code through the browser and exchanges it for tokens. Both token requests
 * identify the application with the header from `getClient`, which throws if the client is not
 * configured.
 */
import type { SlackService } from '@zorva-agent/core';
import * as z from 'zod';
import { optional } from '../validation/index.ts';
import { oauthSettings } from './oauth-settings.ts';
import { requestJson, requestTokens, toTokens, type TokenAnswer } from './provider-request.ts';
import {
  requestAuthorizationCode,
  toCredential,
  type RequestedScopes,
  type SignInRequest,
  type SignInResult,
} from './provider-sign-in.ts';

// The scopes and the token are those of the user, because the application acts as the person and not as a bot.

const SLACK_SERVICE_SCOPES: Record<SlackService, string[]> = {
  messaging: ['chat:write'],
  channels: ['channels:read', 'channels:history', 'groups:read', 'groups:history'],
  users: ['users:read', 'users:read.email'],
  files: ['files:read', 'files:write'],
  full: [
    'chat:write',
    'channels:read',
    'channels:history',
    'groups:read',
    'groups:history',
    'users:read',
    'users:read.email',
    'files:read',
    'files:write',
    'reactions:read',
    'reactions:write',
    'im:read',
    'im:history',
    'im:write',
    'mpim:read',
    'mpim:history',
    'search:read',
  ],
};

/**
 * `authed_user` stays unknown here because `toTokens` checks its content later.
 */
const answerSchema = z.object({
  error: z.string().optional(),
  authed_user: z.unknown().optional(),
  team: optional(z.object({ name: z.string() })),
});

/** Throws an error with the reason if the sign-in fails. */
export async function startSlackOAuth(request: SignInRequest): Promise<SignInResult> {
  const { name, scopes } = getSlackScopes(request);
  const { clientId, authorization } = getClient();
  // A slash at the end is dropped, so that the callback path below does not start with two.
  const relay = oauthSettings.SLACK_RELAY_BASE_URL?.replace(/\/$/, '');
  if (!relay) throw new Error('Slack OAuth not configured. Set SLACK_RELAY_BASE_URL environment variable.');
  request.onStatus(`Starting ${name} OAuth flow...`);
  const { code, redirectUri } = await requestAuthorizationCode(request, {
    authUrl: oauthSettings.SLACK_AUTH_URL,
    fields: { client_id: clientId, user_scope: scopes.join(',') },
    // The port of the local callback server travels in the query, which tells the relay where to
    // send the browser on this machine.
    toRedirectUri: (port) => `${relay}/auth/slack/callback?port=${port}`,
  });
  const answer = await requestJson(oauthSettings.SLACK_TOKEN_URL, {
    failure: 'Slack token exchange failed',
    headers: { Authorization: authorization },
    body: new URLSearchParams({ code, redirect_uri: redirectUri }),
  });
  // Slack can refuse with a success status, which `requestJson` lets through, so the error field
  // is checked here. If the answer has another shape, `data` is undefined and the missing token is
  // reported below.
  const { data } = answerSchema.safeParse(answer);
  if (data?.error) throw new Error(`Slack token exchange failed: ${data.error}`);
  const tokens = toTokens(data?.authed_user);
  if (!tokens) throw new Error('No user access token received. Make sure user_scope is set in the OAuth request.');
  request.onStatus(`${name} authentication successful`);
  return { credential: toCredential(tokens), workspace: data?.team?.name };
}

export async function refreshSlackToken(refreshToken: string): Promise<TokenAnswer> {
  // Here the tokens are at the top level of the answer and not in `authed_user`, so
  // `requestTokens` can read them directly. A refusal with a success status has no access token
  // and therefore throws too.
  return requestTokens(oauthSettings.SLACK_TOKEN_URL, {
    failure: 'Failed to refresh Slack token',
    headers: { Authorization: getClient().authorization },
    body: new URLSearchParams({ grant_type: 'refresh_token', refresh_token: refreshToken }),
  });
}

export function isSlackOAuthConfigured(): boolean {
  return Boolean(oauthSettings.SLACK_OAUTH_CLIENT_ID && oauthSettings.SLACK_OAUTH_CLIENT_SECRET);
}

function getClient(): { clientId: string; authorization: string } {
  const { SLACK_OAUTH_CLIENT_ID: clientId = '', SLACK_OAUTH_CLIENT_SECRET: secret } = oauthSettings;
  if (!isSlackOAuthConfigured()) {
    throw new Error(
      'Slack OAuth not configured. Set SLACK_OAUTH_CLIENT_ID and SLACK_OAUTH_CLIENT_SECRET environment variables.',
    );
  }
  // The single space matters: `withoutSecrets` takes the part after it to remove this value from
  // error messages.
  return { clientId, authorization: `Basic ${Buffer.from(`${clientId}:${secret}`).toString('base64')}` };
}

/**
 * Scopes listed in the source win over its service, and an empty list counts as none. With
 * `slackService` 'channels' and no list, the name is "Slack channels" with four scopes; with
 * neither, the service is 'full'.
 */
function getSlackScopes({ api }: SignInRequest): RequestedScopes {
  if (api.slackUserScopes?.length) return { name: 'Slack', scopes: api.slackUserScopes };
  const service = api.slackService ?? 'full';
  return { name: `Slack ${service}`, scopes: SLACK_SERVICE_SCOPES[service] };
}
