/*
 * Runs the storing and renewing of subscription tokens against a local provider and the credential
 * store. A test signs in through the OAuth flow or writes tokens directly, chooses how the token
 * endpoint answers, and then asks for the token. The provider records its requests, so the number
 * of refresh tokens sent shows whether a renewal was shared, repeated or skipped. The store and
 * the OAuth settings are shared by the tests and are set up again before each one.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { CLAUDE_OAUTH_CONFIG } from '../auth/claude-oauth.ts';
import { exchangeClaudeCode, setUrlOpener, startClaudeOAuth } from '../auth/index.ts';
import { TestProvider, type ProviderAnswer } from '../auth/test-provider.ts';
import { CredentialManager, getCredentialManager } from '../credentials/index.ts';
import { allowCredentialWrites, blockCredentialWrites } from '../credentials/test-obstacle.ts';
import { recordLog } from '../utils/test-log.ts';
import { getValidClaudeOAuthToken, replaceRefusedOAuthToken, storeOAuthTokens } from './index.ts';

const CODE_PAGE = '/oauth/code/callback';
const TOKEN_PATH = '/v1/oauth/token';
const MINUTE = 60_000;
const credentials = getCredentialManager();
let provider: TestProvider;

beforeEach(async () => {
  await credentials.clearAll();
  provider = await TestProvider.start();
  setUrlOpener(provider.browse);
  // Answers with the code itself as the page's text, which is where `signIn` picks it up.
  provider.answers.set(CODE_PAGE, ({ fields }) => ({ body: fields.code }));
  // Changes the shared settings object in place, so the sign-in code that imports it talks to the
  // provider just started.
  Object.assign(CLAUDE_OAUTH_CONFIG, {
    CLIENT_ID: 'client',
    AUTH_URL: `${provider.url}/oauth/authorize`,
    TOKEN_URL: provider.url + TOKEN_PATH,
    REDIRECT_URI: provider.url + CODE_PAGE,
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  provider.close();
});

const tokenOf = async (slug: string) => (await getValidClaudeOAuthToken(slug)).accessToken;
/**
 * Lists the refresh tokens sent so far. Requests without one, such as the exchange of a code, add
 * nothing to the list.
 */
const refreshes = () => provider.requests.flatMap(({ fields }) => fields.refresh_token ?? []);

/** Signs a person in, with a token that expires after `timeLeft`. Returns the access token. */
async function signIn(slug: string, timeLeft = 4 * MINUTE): Promise<string> {
  // The order matters: starting the sign-in opens the page whose text is the code for the
  // exchange.
  await startClaudeOAuth();
  const tokens = await exchangeClaudeCode(provider.pages.at(-1)?.text ?? '');
  // Replaces the provider's expiry. The default of 4 minutes is already close enough to the end to
  // cause a renewal, while 6 minutes is not.
  await storeOAuthTokens(slug, { ...tokens, expiresAt: Date.now() + timeLeft });
  return tokens.accessToken;
}

test('a token is renewed shortly before its end', async () => {
  const token = await signIn('claude-max', 6 * MINUTE);
  expect(await tokenOf('claude-max')).toBe(token);
  // Without `expiresAt` the token counts as valid, so the refresh token beside it must stay
  // unused.
  await credentials.setLlmOAuth('claude-max', { accessToken: 'endless', refreshToken: 'refresh' });
  expect(await tokenOf('claude-max')).toBe('endless');
  expect(refreshes()).toEqual([]);

  await signIn('claude-max', 4 * MINUTE);
  const renewed = await tokenOf('claude-max');
  expect(renewed).not.toBe(token);
  expect(await tokenOf('claude-max')).toBe(renewed);
  expect(refreshes()).toHaveLength(1);
});

const CLAUDE_MAX = {
  slug: 'claude-max',
  name: 'Max',
  providerType: 'anthropic',
  authType: 'oauth',
  createdAt: 1,
} as const;

test('a token that the provider refuses is renewed even if it has not expired', async () => {
  const token = await signIn('claude-max', 60 * MINUTE);
  // With an hour left, the expiry alone would not cause a renewal. The refusal skips that check.
  expect(await replaceRefusedOAuthToken(CLAUDE_MAX)).toBe(true);
  const renewed = await tokenOf('claude-max');
  expect(renewed).toMatch(/^access-/);
  expect(renewed).not.toBe(token);
});

test('each subscription has its own token, renewed once for simultaneous calls', async () => {
  await signIn('claude-max', -1);
  await signIn('claude-max-2', -1);
  // Both calls for `claude-max` read the same refresh token and join one renewal. `claude-max-2`
  // has its own, which makes two requests for three calls.
  const [first, again, second] = await Promise.all(['claude-max', 'claude-max', 'claude-max-2'].map(tokenOf));
  expect(first).toMatch(/^access-/);
  expect(again).toBe(first);
  expect(second).toMatch(/^access-/);
  expect(second).not.toBe(first);
  expect(refreshes()).toHaveLength(2);
  expect(await Promise.all(['claude-max', 'claude-max-2'].map(tokenOf))).toEqual([first, second]);
});

test('a refresh token is sent only once, even if several connections share it', async () => {
  await signIn('claude-max', -1);
  // A renewal because of expiry and one because of a refusal share the same map of running
  // renewals, so they also send one request.
  const ended = await Promise.all([tokenOf('claude-max'), replaceRefusedOAuthToken(CLAUDE_MAX)]);
  expect(ended).toEqual([expect.stringMatching(/^access-/), true]);
  expect(refreshes()).toHaveLength(1);

  provider.answers.set(TOKEN_PATH, () => ({ body: { access_token: 'new' } }));
  // Neither connection below has its own credential, so both fall back to this shared one and its
  // refresh token. That adds one request to the one above.
  await credentials.setClaudeOAuthCredentials({ accessToken: 'old', refreshToken: 'old', expiresAt: 1 });
  expect(await Promise.all(['claude-max-2', 'claude-max-3'].map(tokenOf))).toEqual(['new', 'new']);
  expect(refreshes()).toHaveLength(2);
});

test('storing only the access token after a sign-in keeps the other tokens', async () => {
  const token = await signIn('claude-max');
  // The access token equals the stored one, so nothing is written. The renewal that follows works
  // only because the refresh token is still there.
  await storeOAuthTokens('claude-max', { accessToken: token });
  expect(await tokenOf('claude-max')).toMatch(/^access-/);
  expect(refreshes()).toHaveLength(1);

  // A different access token replaces the whole credential, so the old refresh token and expiry
  // must not remain with it.
  await storeOAuthTokens('claude-max', { accessToken: 'typed in' });
  expect(await credentials.getLlmOAuth('claude-max')).toEqual({ accessToken: 'typed in' });
});

describe('a refusal', () => {
  const refuse = () => provider.answers.set(TOKEN_PATH, () => ({ status: 400, body: { error: 'invalid_grant' } }));

  test('ends the sign-in of this connection, and nothing else', async () => {
    await signIn('claude-max');
    const other = await signIn('claude-max-2', 60 * MINUTE);
    await credentials.setLlmApiKey('claude-max', 'key');
    refuse();
    expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
    // The first call has left a credential with an empty value. This one stops there, so the count
    // of requests stays at one.
    expect(await tokenOf('claude-max')).toBeNull();
    expect(refreshes()).toHaveLength(1);
    expect(await credentials.hasLlmCredentials('claude-max', 'oauth')).toBe(false);
    expect(await credentials.getLlmApiKey('claude-max')).toBe('key');
    expect(await tokenOf('claude-max-2')).toBe(other);
  });

  test('leaves the token that another instance of the application got with the same refresh token', async () => {
    await signIn('claude-max');
    const { refreshToken = '' } = (await credentials.getLlmOAuth('claude-max')) ?? {};
    refuse();
    expect(await tokenOf('claude-max')).toBeNull();
    // Simulates another instance of the application, which has refreshed the tokens first but stores them only now.
    const id = { type: 'llm_oauth', connectionSlug: 'claude-max' } as const;
    // `replace` finds the credential by the old refresh token. This works only because a refusal
    // empties the value but keeps that token.
    expect(await new CredentialManager().replace(id, refreshToken, { value: 'theirs', refreshToken: 'next' })).toBe(
      true,
    );
    expect(await tokenOf('claude-max')).toBe('theirs');
  });
});

test.each<[string, ProviderAnswer]>([
  ['accepts', { body: { access_token: 'late', refresh_token: 'late' } }],
  ['refuses', { status: 400, body: { error: 'invalid_grant' } }],
])('a newer sign-in stays while the provider %s the old one', async (_, answer) => {
  await signIn('claude-max');
  const newer = { accessToken: 'newer', refreshToken: 'newer' };
  // Stores the newer sign-in before the provider answers, so it lands in the middle of the
  // renewal. The stored refresh token then no longer matches the old one, and the result is
  // dropped, whether it holds new tokens or a refusal.
  provider.answers.set(TOKEN_PATH, async () => {
    await storeOAuthTokens('claude-max', newer);
    return answer;
  });
  expect(await tokenOf('claude-max')).toBe('newer');
  expect(await credentials.getLlmOAuth('claude-max')).toEqual(newer);
});

// The busy and failing providers also send `invalid_grant`, which with status 400 ends a sign-in.
// Here the status must prevent that, because the refresh token may still work later.
test.each<[string, () => unknown]>([
  ['is out of reach', () => provider.close()],
  ['is busy', () => provider.answers.set(TOKEN_PATH, () => ({ status: 429, body: { error: 'invalid_grant' } }))],
  ['fails', () => provider.answers.set(TOKEN_PATH, () => ({ status: 503, body: { error: 'invalid_grant' } }))],
  [
    'is hidden behind a login page',
    () => provider.answers.set(TOKEN_PATH, () => ({ status: 403, body: 'Log in first' })),
  ],
  [
    'does not answer',
    () => {
      // Keeps the real function before the spy replaces it, since the mock would otherwise call
      // itself. Each timeout then lasts 50 ms, so the request that never gets an answer ends
      // quickly.
      const timeout = AbortSignal.timeout.bind(AbortSignal);
      vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout(50));
      provider.answers.set(TOKEN_PATH, () => new Promise(() => {}));
    },
  ],
])('the sign-in stays when the provider %s', async (_, arrange) => {
  const token = await signIn('claude-max');
  const stored = await credentials.getLlmOAuth('claude-max');
  arrange();
  // The renewal fails, but the token has about 4 minutes left and is still returned. Once the
  // expiry is 1 ms in the past, the same failure gives null.
  expect(await tokenOf('claude-max')).toBe(token);
  expect(await credentials.getLlmOAuth('claude-max')).toEqual(stored);
  await credentials.setLlmOAuth('claude-max', { ...stored, accessToken: token, expiresAt: Date.now() - 1 });
  expect(await tokenOf('claude-max')).toBeNull();
});

test('a renewed token that cannot be stored is used all the same, and stored as soon as possible', async () => {
  await signIn('claude-max');
  const report = recordLog('error');
  blockCredentialWrites();
  // The second call starts after the first has ended, so it cannot join its renewal. It finds the
  // old credential in the store, takes the renewed token from memory and tries to store it again,
  // hence two logged errors. Writes are allowed again even if a call throws, because later tests
  // need them.
  const tokens = await tokenOf('claude-max')
    .then(async (token) => [token, await tokenOf('claude-max')])
    .finally(allowCredentialWrites);
  expect(tokens[0]).toMatch(/^access-/);
  expect(tokens[1]).toBe(tokens[0]);
  expect(report).toHaveLength(2);

  // Now the kept token can be stored, still without a second request to the provider.
  expect(await tokenOf('claude-max')).toBe(tokens[0]);
  expect(refreshes()).toHaveLength(1);
  expect((await credentials.getLlmOAuth('claude-max'))?.accessToken).toBe(tokens[0]);
});

test('a connection without a token uses the one that an older version stored', async () => {
  const old = { accessToken: 'old', refreshToken: 'old', expiresAt: Date.now() + 6 * MINUTE };
  await credentials.setClaudeOAuthCredentials(old);
  expect(await tokenOf('claude-max')).toBe('old');
  // The expired token leads to a renewal, which the provider refuses. `migrationRequired` is set
  // because the credential came from the shared place and has no `native` source.
  await credentials.setClaudeOAuthCredentials({ ...old, expiresAt: 1 });
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({
    accessToken: null,
    migrationRequired: {
      reason: 'legacy_token',
      message: 'Your Claude authentication needs to be refreshed. Please sign in again.',
    },
  });
  expect(await credentials.getClaudeOAuthCredentials()).toBeNull();
  // The connection's own credential is looked up first, so from here on the shared place no longer
  // matters.
  const own = await signIn('claude-max', 6 * MINUTE);
  expect(await tokenOf('claude-max')).toBe(own);
});
