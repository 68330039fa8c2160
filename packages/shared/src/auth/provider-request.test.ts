/*
 * Checks how a provider's answers become tokens or errors, using a local TestProvider. The helper
 * sets the answer of the token endpoint and sends one request. The tests then compare the tokens,
 * or the message, status and code of the error.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { ProviderError, requestJson, requestTokens, type ProviderRequest } from './provider-request.ts';
import { TestProvider, type ProviderAnswer } from './test-provider.ts';

let provider: TestProvider;
beforeEach(async () => {
  provider = await TestProvider.start();
});
afterEach(() => provider.close());

/**
 * The given fields are spread last, so a test can replace the empty body or add headers.
 */
const ask = (answer: ProviderAnswer, request: Partial<ProviderRequest> = {}) => {
  provider.answers.set('/token', () => answer);
  return requestTokens(`${provider.url}/token`, { failure: 'It failed', body: new URLSearchParams(), ...request });
};

test('tokens are read with their valid fields, and invalid fields are ignored', async () => {
  // A lifetime sent as text is accepted, so '60' becomes 60,000 ms from now. The precision of -4
  // allows a difference of less than 5,000 ms.
  expect(
    await ask({ body: { access_token: 'a', refresh_token: null, expires_in: '60', scope: 'b c', id_token: 1 } }),
  ).toEqual({
    accessToken: 'a',
    expiresAt: expect.closeTo(Date.now() + 60_000, -4),
    scope: 'b c',
  });
});

describe('the message of an error', () => {
  test.each<[string, ProviderAnswer, string]>([
    ['the description', { status: 400, body: { error: 'a', error_description: 'b' } }, '400 - b'],
    ['the error', { status: 401, body: { error: 'a', error_description: '' } }, '401 - a'],
    ['an error that is a record', { status: 400, body: { error: { type: 'a' } } }, '400 - {"type":"a"}'],
    ['the text of the answer', { status: 502, body: 'Bad gateway' }, '502 - Bad gateway'],
    ['no web page', { status: 502, body: '\n<html><h1>Bad gateway</h1>' }, '502 - the answer is a web page'],
    ['an error that was sent with a successful status', { body: { error: 'a' } }, 'a'],
    ['the status of a redirect', { status: 307, headers: { Location: '/elsewhere' } }, '307 - '],
    ['no text that may contain a token', { body: 'access_token=secret' }, 'the answer is not JSON'],
    ['no tokens', { body: { id_token: 'secret' } }, 'the answer has no access token'],
  ])('contains %s', async (_, answer, message) => {
    // Compares the whole message, so any extra text from the answer, such as a token, makes the
    // test fail.
    expect(await ask(answer).catch(String)).toBe(`Error: It failed: ${message}`);
  });

  // The last case was sent with a successful status, so the error has a code but no status.
  test.each<[ProviderAnswer, Partial<ProviderError>]>([
    [
      { status: 400, body: { error: 'invalid_grant', error_description: null } },
      { status: 400, code: 'invalid_grant' },
    ],
    [
      { status: 503, body: 'Later' },
      { status: 503, code: undefined },
    ],
    [{ body: { ok: false, error: 'token_revoked' } }, { status: undefined, code: 'token_revoked' }],
  ])('comes with the status and the code: %j', async (answer, expected) => {
    const error = await ask(answer).catch((reason: unknown) => reason);
    expect(error).toBeInstanceOf(ProviderError);
    expect(error).toMatchObject(expected);
  });

  test('omits the secrets that were sent', async () => {
    const answer = { status: 400, body: 'a/b? a%2Fb? dXNlcjpwdw==?' };
    const headers = { Authorization: 'Basic dXNlcjpwdw==' };
    // Three forms must disappear: the token as sent, its URL-encoded form, and the credentials
    // without the word Basic.
    expect(await ask(answer, { body: { refresh_token: 'a/b' }, headers }).catch(String)).toMatch(/- …\? …\? …\?$/);
  });

  test('names the reason if the provider cannot be reached', async () => {
    // Closing the provider frees its port, so the connection is refused. The hook after the test
    // closes it again.
    provider.close();
    await expect(requestJson(`${provider.url}/me`, { failure: 'It failed' })).rejects.toThrow(
      /^It failed: .*ECONNREFUSED/,
    );
  });
});
