import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { cancelGithubOAuth, GITHUB_OAUTH_CONFIG, startGithubOAuth } from './github-oauth.ts';
import { setUrlOpener } from './open-url.ts';
import { TestProvider } from './test-provider.ts';

vi.mock('node:timers/promises', async (importOriginal) => {
  const timers = await importOriginal<typeof import('node:timers/promises')>();
  return { ...timers, setTimeout: vi.fn(timers.setTimeout) };
});

const DEVICE_PATH = '/login/device/code';
const TOKEN_PATH = '/login/oauth/access_token';
const device = { device_code: 'secret-code', user_code: 'AB-12', verification_uri: 'https://example.com/device' };

let provider: TestProvider;
let opened: string[];

beforeEach(async () => {
  provider = await TestProvider.start();
  provider.answers.set(DEVICE_PATH, () => ({ body: { ...device, interval: 3, expires_in: 60 } }));
  opened = [];
  setUrlOpener(async (url) => void opened.push(url));
  Object.assign(GITHUB_OAUTH_CONFIG, {
    CLIENT_ID: 'client',
    DEVICE_CODE_URL: provider.url + DEVICE_PATH,
    TOKEN_URL: provider.url + TOKEN_PATH,
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.mocked(setTimeout).mockReset();
  provider.close();
});

/**
 * Makes every pause between two requests end immediately. Returns a list to which the length of each pause is added, in
 * seconds.
 */
function skipWaits(): number[] {
  const waits: number[] = [];
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.mocked(setTimeout).mockImplementation(async (delay = 0) => {
    waits.push(delay / 1000);
    vi.setSystemTime(Date.now() + delay);
  });
  return waits;
}

/** Sets the answers of the token endpoint, in this order. The last one is repeated. */
function answerPolls(...bodies: unknown[]): void {
  provider.answers.set(TOKEN_PATH, () => ({ body: bodies.length > 1 ? bodies.shift() : bodies[0] }));
}

const polls = () => provider.requests.filter(({ path }) => path === TOKEN_PATH);

test('a person signs in, and the provider is polled at the interval that it names', async () => {
  const waits = skipWaits();
  answerPolls(
    { error: 'authorization_pending' },
    { error: 'slow_down' },
    { error: 'authorization_pending' },
    { error: 'slow_down', interval: 20 },
    { access_token: 'access', scope: 'read:user' },
  );
  const onDeviceCode = vi.fn(() => expect(opened).toEqual([]));
  expect(await startGithubOAuth(undefined, onDeviceCode)).toMatchObject({ accessToken: 'access', scope: 'read:user' });
  expect(onDeviceCode.mock.calls).toEqual([[{ userCode: 'AB-12', verificationUri: device.verification_uri }]]);
  expect(opened).toEqual([device.verification_uri]);
  expect(waits).toEqual([3, 3, 8, 8, 20]);
  expect(polls()[0]?.fields).toMatchObject({ client_id: 'client', device_code: 'secret-code' });
});

describe('a sign-in ends with an error', () => {
  test.each([
    [{ error: 'access_denied' }, 'Access denied. The user cancelled the authorization.'],
    [{ error: 'expired_token' }, 'The device code has expired. Please try again.'],
    [{ error: 'odd', error_description: 'No secret-code here' }, 'No … here'],
    ['odd', 'Unknown error during token polling'],
  ])('when the provider answers %j', async (body, message) => {
    skipWaits();
    answerPolls(JSON.stringify(body));
    await expect(startGithubOAuth()).rejects.toThrow(message);
    expect(polls()).toHaveLength(1);
  });

  test('when nobody enters the code in time', async () => {
    const waits = skipWaits();
    answerPolls({ error: 'authorization_pending' });
    await expect(startGithubOAuth()).rejects.toThrow('The device code has expired');
    expect(waits).toHaveLength(19);
  });

  test('when the provider gives no device code', async () => {
    provider.answers.set(DEVICE_PATH, () => ({ body: { error: 'e', error_description: 'Not for you' } }));
    await expect(startGithubOAuth()).rejects.toThrow('Not for you');
    provider.answers.set(DEVICE_PATH, () => ({ status: 503, body: 'Later' }));
    await expect(startGithubOAuth()).rejects.toThrow('Failed to request device code: 503 - Later');
    GITHUB_OAUTH_CONFIG.TOKEN_URL = '';
    await expect(startGithubOAuth()).rejects.toThrow(/not configured.*: GITHUB_OAUTH_TOKEN_URL$/);
    expect(opened).toEqual([]);
  });

  test('when it is cancelled or another one starts, and stops polling', async () => {
    provider.answers.set(DEVICE_PATH, () => ({ body: { ...device, interval: 600, expires_in: 6000 } }));
    const waiting = () => expect.poll(() => setTimeout).toHaveBeenCalled();
    const first = startGithubOAuth();
    await waiting();
    const second = startGithubOAuth();
    await expect(first).rejects.toThrow('OAuth flow cancelled');
    vi.mocked(setTimeout).mockClear();
    await waiting();
    cancelGithubOAuth();
    await expect(second).rejects.toThrow('OAuth flow cancelled');
    expect(polls()).toEqual([]);

    skipWaits();
    provider.answers.set(TOKEN_PATH, () => new Promise(cancelGithubOAuth));
    await expect(startGithubOAuth()).rejects.toThrow('OAuth flow cancelled');
  });
});
