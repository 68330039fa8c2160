/*
 * Runs the whole ChatGPT sign-in against a provider on this machine, whose `browse` function takes
 * the place of the browser. The code under test keeps its pending sign-in, its abort signal and
 * its last start in module variables, so each test begins with fresh settings and ends with a
 * cancel. Most tests change how the provider answers or consents, start a sign-in, and check which
 * error or tokens come out.
 */
import { createServer } from 'node:http';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  cancelChatGptOAuth,
  CHATGPT_OAUTH_CONFIG,
  exchangeChatGptCode,
  exchangeIdTokenForApiKey,
  refreshChatGptTokens,
  startChatGptOAuth,
} from './chatgpt-oauth.ts';
import { setUrlOpener } from './open-url.ts';
import { TestProvider } from './test-provider.ts';

const TOKEN_PATH = '/oauth/token';
/** Each test process has its own port, because several test runs may share the machine. */
const PORT = 10_000 + (process.pid % 10_000);
let provider: TestProvider;

beforeEach(async () => {
  provider = await TestProvider.start();
  // `exchangeChatGptCode` refuses an answer without an id token, so the usual answer needs one.
  provider.tokenAnswer = (tokens) => ({ ...tokens, id_token: 'id' });
  setUrlOpener(provider.browse);
  // Changes the shared object in place. The code reads its fields anew for each sign-in or
  // request, so the values take effect at once, and a test may spoil them without harm to the next
  // one.
  Object.assign(CHATGPT_OAUTH_CONFIG, {
    CLIENT_ID: 'client',
    AUTH_URL: `${provider.url}/oauth/authorize`,
    TOKEN_URL: provider.url + TOKEN_PATH,
    CALLBACK_PORT: PORT,
  });
});
afterEach(() => {
  vi.useRealTimers();
  // Clears the module variables too. Otherwise a sign-in that was left open would keep the port,
  // and its state would reach the next test.
  cancelChatGptOAuth();
  provider.close();
});

const signIn = async () => exchangeChatGptCode(await startChatGptOAuth());

/** Starts a sign-in and waits until it reports this status line. */
async function startUntil(line: string): Promise<{ start: Promise<string> }> {
  const onStatus = vi.fn();
  const start = startChatGptOAuth(onStatus);
  await expect.poll(() => onStatus, { interval: 1 }).toHaveBeenLastCalledWith(line);
  // The promise is wrapped in an object because an async function that returned it directly would
  // wait for the sign-in to end.
  return { start };
}

test('a person signs in, and the tokens are refreshed', async () => {
  expect(await signIn()).toMatchObject({ idToken: 'id', accessToken: 'access-2', refreshToken: 'refresh-2' });
  expect(provider.pages.at(-1)?.text).toContain('Authorization successful');

  // Both calls happen before the first one has its answer, so they share one request. With two
  // requests, the second would present a used token and fail like the later call below.
  const refreshes = [refreshChatGptTokens('refresh-2'), refreshChatGptTokens('refresh-2')];
  for (const tokens of await Promise.all(refreshes)) expect(tokens).toMatchObject({ refreshToken: 'refresh-3' });
  await expect(refreshChatGptTokens('refresh-2')).rejects.toThrow('Token refresh failed: 400 - Not valid, or used');
  // This answer has no refresh token, so the result keeps `refresh-3`.
  provider.tokenAnswer = ({ access_token }) => ({ access_token, id_token: 'new id' });
  const last = await refreshChatGptTokens('refresh-3');
  expect(last).toMatchObject({ idToken: 'new id', accessToken: 'access-4', refreshToken: 'refresh-3' });
});

test('the callback of another sign-in does not end this one', async () => {
  // The callback server already listens when the opener is called, so the opener can send it a
  // foreign callback before the real one.
  setUrlOpener(async (url) => {
    await provider.browse(`http://localhost:${PORT}/auth/callback?code=stolen&state=wrong`);
    await provider.browse(url);
  });
  expect(await startChatGptOAuth()).toBe('code-1');
  expect(provider.pages[0]).toMatchObject({ status: 400, text: expect.stringContaining('State mismatch') });
});

describe('a start ends with an error', () => {
  test('when the user refuses', async () => {
    provider.consent = 'denied';
    await expect(startChatGptOAuth()).rejects.toThrow('The person said no');
    // `beginSignIn` ends the pending sign-in when a start fails, so no later code can be exchanged
    // with its verifier.
    await expect(exchangeChatGptCode('code')).rejects.toThrow('No OAuth state found');
  });

  test('when it is cancelled, also while the browser opens', async () => {
    provider.consent = 'left open';
    const waiting = await startUntil('Waiting for authentication...');
    cancelChatGptOAuth();
    await expect(waiting.start).rejects.toThrow('OAuth flow cancelled');

    // This browser never finishes opening. The start can end only because it also waits for the
    // callback server, which the cancel closes.
    setUrlOpener(() => new Promise(() => {}));
    const opening = await startUntil('Opening browser for authentication...');
    cancelChatGptOAuth();
    await expect(opening.start).rejects.toThrow('OAuth flow cancelled');
  });

  test('when another one starts, which continues', async () => {
    provider.consent = 'left open';
    const { start: first } = await startUntil('Waiting for authentication...');
    provider.consent = 'given';
    // The third start cancels the second while that one still waits for the first to release the
    // port. The second therefore never opens a server, and the third gets the port after both have
    // ended.
    const second = startChatGptOAuth();
    const third = signIn();
    await expect(first).rejects.toThrow('OAuth flow cancelled');
    await expect(second).rejects.toThrow('OAuth flow cancelled');
    expect(await third).toHaveProperty('accessToken');
  });

  test('after 10 minutes', async () => {
    provider.consent = 'left open';
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { start } = await startUntil('Waiting for authentication...');
    vi.advanceTimersByTime(600_000);
    await expect(start).rejects.toThrow('OAuth timeout');
  });

  test('when another program uses the port', async () => {
    const other = createServer();
    // One address is enough to block the port. The range here is a single port, so there is no
    // other to try.
    await new Promise<void>((resolve) => other.listen(PORT, '127.0.0.1', resolve));
    await expect(startChatGptOAuth()).rejects.toThrow(`Port ${PORT} is already in use. Close any other OAuth flows`);
    other.close();
  });

  test('when its settings are missing', async () => {
    CHATGPT_OAUTH_CONFIG.AUTH_URL = '';
    // The `$` shows that the message names only the setting that is missing.
    await expect(startChatGptOAuth()).rejects.toThrow(/not configured.*: CHATGPT_OAUTH_AUTH_URL$/);
  });
});

describe('a failed exchange of the code', () => {
  test.each([
    ['with an error', () => ({ status: 500, body: 'Out of order' }), 'Token exchange failed: 500 - Out of order'],
    ['without an id token', () => ({ body: { access_token: 'a' } }), 'the answer has no id token'],
  ])('%s requires a new sign-in', async (_, answer, message) => {
    provider.answers.set(TOKEN_PATH, answer);
    const code = await startChatGptOAuth();
    await expect(exchangeChatGptCode(code)).rejects.toThrow(message);
    // The pending sign-in ends before the request is sent, so its verifier is gone whatever the
    // provider answers.
    await expect(exchangeChatGptCode(code)).rejects.toThrow('No OAuth state found');
  });

  test('ends at once if it was cancelled', async () => {
    // The Promise constructor calls `cancelChatGptOAuth` when the request arrives. Nothing ever
    // resolves the promise, so only the abort signal can end the exchange.
    provider.answers.set(TOKEN_PATH, () => new Promise(cancelChatGptOAuth));
    await expect(signIn()).rejects.toThrow('OAuth flow cancelled');
  });
});

test('an id token is exchanged for an API key, and is not in the error if that fails', async () => {
  // The API key arrives in the `access_token` field of an ordinary token answer.
  provider.answers.set(TOKEN_PATH, () => ({ body: { access_token: 'the key' } }));
  expect(await exchangeIdTokenForApiKey('secret-id')).toBe('the key');
  expect(provider.requests.at(-1)?.fields).toMatchObject({
    grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
    subject_token: 'secret-id',
    requested_token: 'openai-api-key',
  });

  provider.answers.set(TOKEN_PATH, () => ({ body: {} }));
  await expect(exchangeIdTokenForApiKey('secret-id')).rejects.toThrow('succeeded but no access_token returned');
  // The provider repeats the id token in its error text. The message must show `…` in its place.
  provider.answers.set(TOKEN_PATH, () => ({ status: 401, body: { error_description: 'secret-id is too old' } }));
  await expect(exchangeIdTokenForApiKey('secret-id')).rejects.toThrow('Token exchange failed: 401 - … is too old');
});
