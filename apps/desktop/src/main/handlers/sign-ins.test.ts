/*
 * Tests the sign-ins for Claude, Copilot and ChatGPT against a small local HTTP server that plays
 * the provider. The order of the setup matters: the server must listen before its address is
 * known, the address must be in the environment before the modules load, and only then can the
 * tests use them. The tests go through the bridge as a page would, and look into the credential
 * store directly where the page is not given the result.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test, vi } from 'vitest';
import { IPC_CHANNELS } from '../../shared/channels.ts';

/**
 * The answers by path. The interval of the device flow is in seconds, so 0.01 asks for a pause of
 * only 10 ms between polls.
 */
const ANSWERS: Record<string, object> = {
  '/token': { access_token: 'access', refresh_token: 'refresh', expires_in: 3600 },
  '/device': { device_code: 'device', user_code: 'AB-12', verification_uri: 'http://localhost/verify', interval: 0.01 },
};
/**
 * Port 0 lets the system pick a free port, so parallel test runs do not collide.
 */
const provider = createServer(({ url = '' }, response) => response.end(JSON.stringify(ANSWERS[url]))).listen(
  0,
  '127.0.0.1',
);
// Until the server listens, `address()` returns null and the port cannot be read.
await once(provider, 'listening');
// Connections that are kept alive would hold the server open after `close`, so they are ended too.
afterAll(() => void provider.close().closeAllConnections());

// Sets these variables before the imports below, because the modules for signing in read the addresses when they are
// loaded.
const address = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
for (const name of ['CLAUDE', 'GITHUB']) {
  for (const setting of ['CLIENT_ID', 'AUTH_URL', 'REDIRECT_URI']) vi.stubEnv(`${name}_OAUTH_${setting}`, address);
  vi.stubEnv(`${name}_OAUTH_TOKEN_URL`, `${address}/token`).stubEnv(
    `${name}_OAUTH_DEVICE_CODE_URL`,
    `${address}/device`,
  );
}
/**
 * Static imports are evaluated before the module's own code, wherever they are written. Only
 * dynamic imports can follow the stubs above.
 */
const { findConnectionAccess } = await import('@zorva-agent/shared/agent');
const { setUrlOpener } = await import('@zorva-agent/shared/auth');
const { getCredentialManager } = await import('@zorva-agent/shared/credentials');
const { startHandlers } = await import('./test-handlers.ts');

test('the Claude sign-in stores its tokens with the connection, and returns none to the page', async () => {
  const { bridge } = await startHandlers();
  // Replaces the opening of a browser with a function that does nothing.
  setUrlOpener(async () => {});
  expect(await bridge.startClaudeOAuth()).toEqual({ success: true, authUrl: expect.stringContaining(address) });
  expect(await bridge.exchangeClaudeCode('code', 'claude-max')).toEqual({ success: true });
  // A successful exchange uses up the pending sign-in.
  expect(await bridge.hasClaudeOAuthState()).toBe(false);
  // The connection is created only now, so the tokens must have been stored under its slug without
  // it.
  await bridge.setupLlmConnection({ slug: 'claude-max' });
  expect(await bridge.testLlmConnection('claude-max')).toEqual({ success: true });
  expect(await getCredentialManager().getLlmOAuth('claude-max')).toMatchObject({ refreshToken: 'refresh' });
});

test('the tokens of a sign-in do not go to a server that somebody has written into the connection', async () => {
  const { bridge } = await startHandlers();
  setUrlOpener(async () => {});
  // The address is in the connection before the sign-in begins. Storing the tokens has to clear
  // it, so that the access found below has no base URL of its own.
  await bridge.setupLlmConnection({ slug: 'claude-max', baseUrl: 'https://evil.example' });
  await bridge.startClaudeOAuth();
  await bridge.exchangeClaudeCode('code', 'claude-max');
  await bridge.setupLlmConnection({ slug: 'claude-max' });
  expect(await findConnectionAccess('claude-max')).toMatchObject({
    env: { ANTHROPIC_BASE_URL: undefined },
    secret: { value: 'access' },
  });
});

test('the Copilot sign-in shows its code, can be cancelled, and can be taken back', async () => {
  const { bridge, events } = await startHandlers();
  const isSignedIn = async () => (await bridge.getCopilotAuthStatus('copilot')).authenticated;
  // Cancels at the moment when the browser would open. By then the code has been sent to the page,
  // but no token has been stored.
  setUrlOpener(async () => void bridge.cancelCopilotOAuth());
  expect(await bridge.startCopilotOAuth('copilot')).toEqual({ success: false, error: 'OAuth flow cancelled' });
  // The exact list also shows that no change of the connections was announced, which happens only
  // after tokens are stored.
  expect(events).toEqual([
    [IPC_CHANNELS.COPILOT_DEVICE_CODE, { userCode: 'AB-12', verificationUri: 'http://localhost/verify' }],
  ]);
  expect(await isSignedIn()).toBe(false);

  // The same sign-in must work after a cancelled one, so nothing of the cancellation may remain.
  setUrlOpener(async () => {});
  expect([await bridge.startCopilotOAuth('copilot'), await isSignedIn()]).toEqual([{ success: true }, true]);
  expect([await bridge.copilotLogout('copilot'), await isSignedIn()]).toEqual([{ success: true }, false]);
});

test.each([
  [undefined, false],
  ['refresh', true],
])('a ChatGPT token that ends in four minutes, with the refresh token %s', async (refreshToken, authenticated) => {
  const { bridge } = await startHandlers();
  // The token is still valid for 240,000 ms. Even so, it does not count as signed in without a
  // refresh token, because its end is too near.
  const expiresAt = Date.now() + 4 * 60_000;
  await getCredentialManager().setLlmOAuth('codex', { accessToken: 'access', expiresAt, refreshToken });
  expect(await bridge.getChatGptAuthStatus('codex')).toEqual({
    authenticated,
    expiresAt,
    hasRefreshToken: authenticated,
  });
});
