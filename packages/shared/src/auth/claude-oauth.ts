import { clientSettings } from './client-settings.ts';
import { openUrl } from './open-url.ts';
import { ProviderError, requestTokens, type TokenAnswer } from './provider-request.ts';
import { PendingSignIn, requireSettings, type PendingOAuthState } from './subscription-sign-in.ts';

// Signs in to a Claude subscription. The provider shows the person a code, which the person pastes into the
// application.

/** The provider's addresses, and the client id that the application uses there. */
export const CLAUDE_OAUTH_CONFIG = {
  CLIENT_ID: clientSettings.CLAUDE_OAUTH_CLIENT_ID ?? '',
  AUTH_URL: clientSettings.CLAUDE_OAUTH_AUTH_URL ?? '',
  TOKEN_URL: clientSettings.CLAUDE_OAUTH_TOKEN_URL ?? '',
  /** The provider's page that shows the code. */
  REDIRECT_URI: clientSettings.CLAUDE_OAUTH_REDIRECT_URI ?? '',
};

const SCOPES = 'org:create_api_key user:profile user:inference';

const pending = new PendingSignIn();

/** Whether a sign-in is waiting for its code. */
export const hasValidOAuthState = (): boolean => pending.isValid();

export const getCurrentOAuthState = (): Readonly<PendingOAuthState> | null => pending.current;

export const clearOAuthState = (): void => pending.end();

/** Signs in from start to end. Calls `getAuthorizationCode` to ask the person for the code. */
export async function authenticateWithClaude(options: {
  onStatus?: (status: string) => void;
  getAuthorizationCode?: () => Promise<string>;
}): Promise<TokenAnswer> {
  const { onStatus, getAuthorizationCode } = options;
  if (!getAuthorizationCode) throw new Error('getAuthorizationCode callback is required');
  await startClaudeOAuth(onStatus);
  return exchangeClaudeCode(await getAuthorizationCode(), onStatus);
}

/** Opens the sign-in page in the browser, and returns its address. */
export async function startClaudeOAuth(onStatus: (status: string) => void = () => {}): Promise<string> {
  requireSettings('CLAUDE', CLAUDE_OAUTH_CONFIG);
  onStatus('Generating authentication URL...');
  const { AUTH_URL, CLIENT_ID, REDIRECT_URI } = CLAUDE_OAUTH_CONFIG;
  const query = new URLSearchParams({
    code: 'true',
    client_id: CLIENT_ID,
    response_type: 'code',
    redirect_uri: REDIRECT_URI,
    scope: SCOPES,
    ...pending.begin(),
  });
  const url = `${AUTH_URL}?${query}`;
  onStatus('Opening browser for authentication...');
  await openUrl(url);
  onStatus('Waiting for you to copy the authorization code...');
  return url;
}

/** Exchanges the pasted code for tokens. After a failure the person can paste a code again. */
export async function exchangeClaudeCode(
  pasted: string,
  onStatus: (status: string) => void = () => {},
): Promise<TokenAnswer> {
  const signIn = pending.get();
  onStatus('Exchanging authorization code for tokens...');
  const tokens = await requestTokens(CLAUDE_OAUTH_CONFIG.TOKEN_URL, {
    failure: 'Token exchange failed',
    body: {
      grant_type: 'authorization_code',
      client_id: CLAUDE_OAUTH_CONFIG.CLIENT_ID,
      // Removes the state. The provider's page shows it behind the code, so the person has pasted both.
      code: pasted.replace(/[#&].*/s, ''),
      redirect_uri: CLAUDE_OAUTH_CONFIG.REDIRECT_URI,
      code_verifier: signIn.codeVerifier,
      state: signIn.state,
    },
  });
  pending.end(signIn);
  onStatus('Authentication successful!');
  return tokens;
}

/**
 * Returns the new tokens. Keeps the old refresh token if the provider sends no new one. Returns null if the provider
 * has permanently rejected the refresh token. Throws for every other failure, because it may be temporary.
 */
export async function refreshClaudeToken(refreshToken: string): Promise<TokenAnswer | null> {
  requireSettings('CLAUDE', CLAUDE_OAUTH_CONFIG);
  try {
    const tokens = await requestTokens(CLAUDE_OAUTH_CONFIG.TOKEN_URL, {
      failure: 'Token refresh failed',
      body: { grant_type: 'refresh_token', refresh_token: refreshToken, client_id: CLAUDE_OAUTH_CONFIG.CLIENT_ID },
    });
    return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken };
  } catch (error) {
    if (isRefusal(error)) return null;
    throw error;
  }
}

/** Matches the refusal of a refresh token. Some answers give the reason as a code, others as a sentence. */
const REFUSAL = /invalid_grant|invalid_refresh_token|Refresh token not found or invalid/;

function isRefusal(error: unknown): boolean {
  if (!(error instanceof ProviderError)) return false;
  const { status = 400, code, message } = error;
  return [400, 401, 403].includes(status) && REFUSAL.test(`${code} ${message}`);
}
