import { joinRunning } from '../utils/index.ts';
import { createCallbackServer } from './callback-server.ts';
import { clientSettings } from './client-settings.ts';
import { openUrl } from './open-url.ts';
import { requestJson, requestTokens, toTokens, type TokenAnswer } from './provider-request.ts';
import { signInThroughRuntime } from './runtime-sign-in.ts';
import { PendingSignIn, requireSettings, type PendingOAuthState } from './subscription-sign-in.ts';

// Signs in to a ChatGPT account. The provider redirects the browser to a fixed port of this machine.

/** The provider's addresses, and the client id that the application uses there. */
export const CHATGPT_OAUTH_CONFIG = {
  CLIENT_ID: clientSettings.CHATGPT_OAUTH_CLIENT_ID ?? '',
  AUTH_URL: clientSettings.CHATGPT_OAUTH_AUTH_URL ?? '',
  TOKEN_URL: clientSettings.CHATGPT_OAUTH_TOKEN_URL ?? '',
  /** The port that is registered with the provider for this client. */
  CALLBACK_PORT: Number(process.env.CHATGPT_OAUTH_CALLBACK_PORT || 1455),
};

const CALLBACK_PATH = '/auth/callback';
const SCOPES = 'openid profile email offline_access';

export interface ChatGptOAuthTokens extends TokenAnswer {
  idToken: string;
}

const pending = new PendingSignIn();
let signIn = new AbortController();
let lastStart: Promise<unknown> = Promise.resolve();
const refreshes = new Map<string, Promise<TokenAnswer>>();

/** Whether a sign-in is waiting for its code to be exchanged. */
export const hasValidChatGptOAuthState = (): boolean => pending.isValid();

export const getCurrentChatGptOAuthState = (): Readonly<PendingOAuthState> | null => pending.current;

/** Signs in from start to end. Cancels a sign-in that is still running. */
export async function signInToChatGpt(onStatus: (status: string) => void = () => {}): Promise<TokenAnswer> {
  if (CHATGPT_OAUTH_CONFIG.CLIENT_ID) return exchangeChatGptCode(await startChatGptOAuth(onStatus), onStatus);
  return beginSignIn(async (earlier, signal) => {
    await earlier;
    signal.throwIfAborted();
    return signInThroughRuntime('openai', onStatus, signal);
  });
}

/**
 * Returns the authorization code once the person has agreed in the browser. Cancels a sign-in that is still running.
 */
export function startChatGptOAuth(onStatus: (status: string) => void = () => {}): Promise<string> {
  return beginSignIn((earlier, signal) => requestCode(earlier, signal, onStatus));
}

export async function exchangeChatGptCode(
  code: string,
  onStatus: (status: string) => void = () => {},
): Promise<ChatGptOAuthTokens> {
  const { codeVerifier } = pending.get();
  pending.end();
  onStatus('Exchanging authorization code for tokens...');
  const failure = 'Token exchange failed';
  const grant = {
    grant_type: 'authorization_code',
    code,
    redirect_uri: redirectUri(),
    code_verifier: codeVerifier,
  };
  const { idToken, ...tokens } = await askForTokens(failure, grant, signIn.signal);
  // The id token names the account. Without it the other tokens are useless.
  if (!idToken) throw new Error(`${failure}: the answer has no id token`);
  onStatus('Authentication successful!');
  return { ...tokens, idToken };
}

/**
 * Refreshes the tokens. A refresh token works only once, so simultaneous calls with the same token share one request.
 * The answer may have no id token; the id token of the sign-in then stays valid.
 */
export function refreshChatGptTokens(refreshToken: string): Promise<TokenAnswer> {
  return joinRunning(refreshes, refreshToken, () => requestRefresh(refreshToken));
}

/** Returns an API key for the signed-in account (RFC 8693). */
export async function exchangeIdTokenForApiKey(idToken: string): Promise<string> {
  requireSettings('CHATGPT', CHATGPT_OAUTH_CONFIG);
  const answer = await requestJson(CHATGPT_OAUTH_CONFIG.TOKEN_URL, {
    failure: 'Token exchange failed',
    body: new URLSearchParams({
      grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
      client_id: CHATGPT_OAUTH_CONFIG.CLIENT_ID,
      subject_token: idToken,
      subject_token_type: 'urn:ietf:params:oauth:token-type:id_token',
      requested_token: 'openai-api-key',
    }),
  });
  const apiKey = toTokens(answer)?.accessToken;
  if (!apiKey) throw new Error('Token exchange succeeded but no access_token returned');
  return apiKey;
}

export function cancelChatGptOAuth(): void {
  signIn.abort(new Error('OAuth flow cancelled'));
  pending.end();
}

/**
 * Starts a sign-in. `begin` must wait for `earlier`, which resolves when the previous sign-in has released its port.
 */
function beginSignIn<Value>(begin: (earlier: Promise<unknown>, signal: AbortSignal) => Promise<Value>): Promise<Value> {
  cancelChatGptOAuth();
  signIn = new AbortController();
  const start = begin(lastStart, signIn.signal);
  lastStart = start.catch(() => pending.end());
  return start;
}

async function requestCode(earlier: Promise<unknown>, signal: AbortSignal, onStatus: (status: string) => void) {
  requireSettings('CHATGPT', CHATGPT_OAUTH_CONFIG);
  onStatus('Generating authentication URL...');
  await earlier;
  signal.throwIfAborted();
  const { AUTH_URL, CLIENT_ID, CALLBACK_PORT } = CHATGPT_OAUTH_CONFIG;
  const proof = pending.begin();

  onStatus('Starting authentication server...');
  const server = await createCallbackServer({
    state: proof.state,
    address: {
      path: CALLBACK_PATH,
      firstPort: CALLBACK_PORT,
      lastPort: CALLBACK_PORT,
      portsTaken: `Port ${CALLBACK_PORT} is already in use. Close any other OAuth flows and try again.`,
    },
  });
  signal.addEventListener('abort', server.close);
  try {
    signal.throwIfAborted();
    const query = {
      client_id: CLIENT_ID,
      response_type: 'code',
      redirect_uri: redirectUri(),
      scope: SCOPES,
      ...proof,
      codex_cli_simplified_flow: 'true',
      id_token_add_organizations: 'true',
    };
    onStatus('Opening browser for authentication...');
    // The wait also ends when the callback server closes, so that cancelling does not have to wait for the browser to
    // open.
    await Promise.race([openUrl(AUTH_URL, query), server.promise]);
    onStatus('Waiting for authentication...');
    const { code, error, error_description } = (await server.promise).query;
    if (error) throw new Error(error_description || error);
    if (!code) throw new Error('Missing authorization code or state');
    return code;
  } finally {
    server.close();
  }
}

/** Keeps the old refresh token if the provider sends no new one. */
async function requestRefresh(refreshToken: string): Promise<TokenAnswer> {
  requireSettings('CHATGPT', CHATGPT_OAUTH_CONFIG);
  const grant = { grant_type: 'refresh_token', refresh_token: refreshToken };
  const tokens = await askForTokens('Token refresh failed', grant);
  return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken };
}

async function askForTokens(
  failure: string,
  grant: Record<string, string>,
  signal?: AbortSignal,
): Promise<TokenAnswer> {
  const { TOKEN_URL, CLIENT_ID } = CHATGPT_OAUTH_CONFIG;
  return requestTokens(TOKEN_URL, { failure, body: new URLSearchParams({ client_id: CLIENT_ID, ...grant }), signal });
}

function redirectUri(): string {
  return `http://localhost:${CHATGPT_OAUTH_CONFIG.CALLBACK_PORT}${CALLBACK_PATH}`;
}
