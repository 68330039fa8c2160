/*
 * Tests the Claude sign-in, in which the person copies a code from a page of the provider instead
 * of being redirected to this machine. The provider is a local one, and its last page supplies the
 * text that a person would paste. A start stores the state and verifier in a module variable; a
 * successful exchange removes them, while a refused or unanswered one keeps them for another try.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  authenticateWithClaude,
  CLAUDE_OAUTH_CONFIG,
  clearOAuthState,
  exchangeClaudeCode,
  getCurrentOAuthState,
  hasValidOAuthState,
  refreshClaudeToken,
  startClaudeOAuth,
} from './claude-oauth.ts';
import { setUrlOpener } from './open-url.ts';
import { TestProvider } from './test-provider.ts';

const CODE_PAGE = '/oauth/code/callback';
const TOKEN_PATH = '/v1/oauth/token';
let provider: TestProvider;

beforeEach(async () => {
  provider = await TestProvider.start();
  setUrlOpener(provider.browse);
  // Shows the code and the state joined by `#`, which is the form that `exchangeClaudeCode` has to
  // take apart.
  provider.answers.set(CODE_PAGE, ({ fields }) => ({ body: `${fields.code}#${fields.state}` }));
  Object.assign(CLAUDE_OAUTH_CONFIG, {
    CLIENT_ID: 'client',
    AUTH_URL: `${provider.url}/oauth/authorize`,
    TOKEN_URL: provider.url + TOKEN_PATH,
    REDIRECT_URI: provider.url + CODE_PAGE,
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  clearOAuthState();
  provider.close();
});

/** The code that the provider's page shows. */
const shownCode = () => provider.pages.at(-1)?.text ?? '';

test('a person signs in with the code of the page, and the tokens are refreshed', async () => {
  await startClaudeOAuth();
  expect(hasValidOAuthState()).toBe(true);
  const tokens = await exchangeClaudeCode(shownCode());
  expect(tokens).toMatchObject({ accessToken: 'access-2', refreshToken: 'refresh-2' });
  // The state that is sent comes from the pending sign-in, not from the pasted text, so the two
  // must be equal.
  expect(provider.requests.at(-1)?.fields.state).toBe(shownCode().split('#')[1]);
  expect(hasValidOAuthState()).toBe(false);
  await expect(exchangeClaudeCode(shownCode())).rejects.toThrow('No OAuth state found');

  expect(await refreshClaudeToken('refresh-2')).toMatchObject({ accessToken: 'access-3', refreshToken: 'refresh-3' });
  expect(await refreshClaudeToken('refresh-2')).toBeNull();
  provider.tokenAnswer = ({ access_token }) => ({ access_token });
  expect(await refreshClaudeToken('refresh-3')).toMatchObject({ accessToken: 'access-4', refreshToken: 'refresh-3' });

  // Here the reason stands in a sentence and not in a code. `refreshClaudeToken` must recognise
  // this form too, or it would throw instead of returning null.
  const error = { type: 'invalid_request_error', message: 'Refresh token not found or invalid' };
  provider.answers.set(TOKEN_PATH, () => ({ status: 400, body: { error } }));
  expect(await refreshClaudeToken('refresh-4')).toBeNull();
});

test('after a wrong code or without an answer, the user can paste a code again', async () => {
  await startClaudeOAuth();
  const oldCode = shownCode();
  // The second start replaces the pending state and verifier, so the provider refuses the code of
  // the first page.
  await startClaudeOAuth();
  await expect(exchangeClaudeCode(oldCode)).rejects.toThrow('Token exchange failed: 400 - Not valid, or used before');

  // Sends back the code and the verifier, to show that the error text hides both.
  provider.answers.set(TOKEN_PATH, ({ fields }) => ({ status: 500, body: `${fields.code} ${fields.code_verifier}` }));
  await expect(exchangeClaudeCode(shownCode())).rejects.toThrow(/^Token exchange failed: 500 - … …$/);

  // Ends the time limit only after the provider has received the request. A request that arrived later would use up the
  // code, which the test needs again.
  const limit = new AbortController();
  // Replaces the time limit of the next request only; the last exchange gets a real one again.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  provider.answers.set(TOKEN_PATH, () => {
    limit.abort(new DOMException('', 'TimeoutError'));
    return new Promise(() => {});
  });
  await expect(exchangeClaudeCode(shownCode())).rejects.toThrow('Token exchange failed: Request timeout');

  // The provider gives its usual answers again. Everything from the first `#` or `&` is cut off,
  // so `abc&more#and more` would be sent as `abc`.
  provider.answers.delete(TOKEN_PATH);
  expect(await exchangeClaudeCode(`${shownCode().split('#')[0]}&more#and more`)).toHaveProperty('accessToken');
});

test('a code is valid for 10 minutes', async () => {
  // Fakes only the clock, so that the requests still run on real timers.
  vi.useFakeTimers({ toFake: ['Date'] });
  await startClaudeOAuth();
  vi.setSystemTime(Date.now() + 600_000);
  expect(hasValidOAuthState()).toBe(true);
  // The limit is inclusive: after 600,000 ms the sign-in is valid, after 600,001 ms it is not. The
  // first exchange then reports the expiry and drops the sign-in, so the second finds none.
  vi.setSystemTime(Date.now() + 1);
  expect(hasValidOAuthState()).toBe(false);
  await expect(exchangeClaudeCode(shownCode())).rejects.toThrow('OAuth state expired (older than 10 minutes)');
  await expect(exchangeClaudeCode(shownCode())).rejects.toThrow('No OAuth state found');
});

test('without its settings, no sign-in starts', async () => {
  Object.assign(CLAUDE_OAUTH_CONFIG, { CLIENT_ID: '', TOKEN_URL: '' });
  const message = /not configured.*: CLAUDE_OAUTH_CLIENT_ID, CLAUDE_OAUTH_TOKEN_URL$/;
  await expect(startClaudeOAuth()).rejects.toThrow(message);
  await expect(refreshClaudeToken('refresh')).rejects.toThrow(message);
  // The settings are checked before anything is sent, for a sign-in as well as for a refresh.
  expect(provider.requests).toEqual([]);
});

test('a sign-in in one call asks for the code after the page has opened, and opens no page if it cannot ask', async () => {
  await expect(authenticateWithClaude({})).rejects.toThrow('getAuthorizationCode callback is required');
  expect(provider.pages).toEqual([]);

  const tokens = await authenticateWithClaude({
    getAuthorizationCode: async () => {
      // The state is already stored when the person is asked, because the start is awaited first.
      expect(getCurrentOAuthState()?.state).toBe(shownCode().split('#')[1]);
      return shownCode();
    },
  });
  expect(tokens).toMatchObject({ accessToken: 'access-2' });
  expect(getCurrentOAuthState()).toBeNull();
});
