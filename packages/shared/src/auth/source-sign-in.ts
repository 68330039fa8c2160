import type { FolderSourceConfig, LoadedSource, StoredCredential } from '@zorva-agent/core';
import { refreshGoogleToken, startGoogleOAuth } from './google-oauth.ts';
import { refreshMicrosoftToken, startMicrosoftOAuth } from './microsoft-oauth.ts';
import { ZorvaOAuth, type OAuthFlowCallbacks } from './oauth.ts';
import type { TokenAnswer } from './provider-request.ts';
import { toCredential, type SignInResult } from './provider-sign-in.ts';
import { refreshSlackToken, startSlackOAuth } from './slack-oauth.ts';
import type { OAuthSessionContext } from './types.ts';

/** Runs the sign-in that belongs to the source. Fails with the reason when the person does not get in. */
export async function signInToSource(
  config: FolderSourceConfig,
  callbacks: OAuthFlowCallbacks,
  sessionContext?: OAuthSessionContext,
): Promise<SignInResult> {
  const { slug, provider } = config;
  // An MCP server of one of these providers says itself where to sign in.
  if (config.type === 'api') {
    const request = { slug, api: config.api, onStatus: callbacks.onStatus, sessionContext };
    if (provider === 'google') return startGoogleOAuth(request);
    if (provider === 'slack') return startSlackOAuth(request);
    if (provider === 'microsoft') return startMicrosoftOAuth(request);
  }
  if (config.type !== 'mcp' || config.mcp.authType !== 'oauth') {
    throw new Error(`Source ${slug} does not use OAuth authentication`);
  }
  if (config.mcp.transport === 'stdio') throw new Error('MCP URL not configured');
  const oauth = new ZorvaOAuth({ mcpUrl: config.mcp.url }, callbacks, sessionContext);
  const { tokens, clientId } = await oauth.authenticate();
  return { credential: { ...toCredential(tokens), clientId, tokenType: tokens.tokenType } };
}

/** Null when the source has nothing that can be refreshed. */
export async function refreshSourceTokens(
  config: FolderSourceConfig,
  { refreshToken, clientId, clientSecret }: StoredCredential,
): Promise<TokenAnswer | null> {
  const { provider } = config;
  if (!refreshToken) return null;
  if (config.type === 'api') {
    if (provider === 'google') return refreshGoogleToken(refreshToken, clientId, clientSecret);
    if (provider === 'slack') return refreshSlackToken(refreshToken);
    if (provider === 'microsoft') return refreshMicrosoftToken(refreshToken);
  }
  if (config.type !== 'mcp' || config.mcp.transport === 'stdio') return null;
  if (!clientId) throw new Error('Missing clientId for token refresh');
  const silent = { onStatus: () => {}, onError: () => {} };
  return new ZorvaOAuth({ mcpUrl: config.mcp.url }, silent).refreshAccessToken(refreshToken, clientId);
}

/** Whether a source is of use only once somebody has signed in. */
export function sourceNeedsAuthentication({ config }: LoadedSource): boolean {
  if (config.isAuthenticated || config.type === 'local') return false;
  const { authType } = config.type === 'api' ? config.api : config.mcp;
  const isProgram = config.type === 'mcp' && config.mcp.transport === 'stdio';
  return !isProgram && authType !== 'none';
}

/** The enabled ones among them. */
export function getSourcesNeedingAuth(sources: LoadedSource[]): LoadedSource[] {
  return sources.filter((source) => source.config.enabled && sourceNeedsAuthentication(source));
}
