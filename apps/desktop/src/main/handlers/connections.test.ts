/*
 * Tests the handlers for connections through the bridge, as a page would call them, and then looks
 * at what is left in the configuration file and the credential store. The first group covers
 * setting up, changing and deleting; the second covers the connection tests, which talk to a fake
 * provider or to small HTTP servers on this machine. Those servers are closed when their test
 * finishes. Refused requests are expected to come back as an answer with `success: false`, not as
 * a thrown error.
 */
import { once } from 'node:events';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { getConfigPath } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { LlmConnectionSetup } from '../../shared/records.ts';
import { startHandlers } from './test-handlers.ts';

/**
 * Distinctive enough to be searched for in files, answers and error messages, which is how the
 * tests notice a leaked key.
 */
const KEY = 'a-key-of-no-known-form';
/**
 * The default is the second model, so a stored default cannot be confused with a fallback to the
 * first one. Nothing is expected to listen on port 4, which suits the tests that just store the
 * address.
 */
const gateway = { slug: 'anthropic-api', baseUrl: 'http://127.0.0.1:4', models: ['a', 'b'], defaultModel: 'b' };
const storedKey = (slug = 'anthropic-api') => getCredentialManager().getLlmApiKey(slug);
const failure = (text: string) => ({ success: false, error: expect.stringContaining(text) });

async function serve(listener: RequestListener): Promise<string> {
  // Port 0 lets the system choose a free port, so the real one can be read only after the event
  // `listening`.
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // `close` alone stops new connections but lets open ones go on, so these are ended too.
  // Otherwise a request that is never answered could keep the server alive.
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * A string is sent as it stands and an object as JSON. The status may also be 200, for servers
 * that report a failure in the body.
 */
const refusing = (status: number, body: string | object) =>
  serve((_, response) => response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body)));

describe('setting up', () => {
  test('connections come from their templates, the first is the default, and the key is in no file or answer', async () => {
    const { bridge } = await startHandlers();
    await bridge.setupLlmConnection({ ...gateway, credential: KEY });
    await bridge.setupLlmConnection({ slug: 'anthropic-api-2' });
    const list = await bridge.listLlmConnectionsWithStatus();
    // The list must have exactly these two entries in this order. The first has an address of its
    // own and so becomes a compatible endpoint; the second takes its model and its numbered name
    // from the template.
    expect(list).toMatchObject([
      { ...gateway, name: 'Custom Anthropic-Compatible', providerType: 'anthropic_compat', isDefault: true },
      { name: 'Anthropic (API Key) 2', authType: 'api_key', defaultModel: 'claude-opus-4-6', isAuthenticated: false },
    ]);
    expect(await storedKey()).toBe(KEY);
    expect(JSON.stringify(list) + readFileSync(getConfigPath(), 'utf8')).not.toContain(KEY);

    expect(await bridge.deleteLlmConnection('anthropic-api')).toEqual({ success: true });
    expect(await storedKey()).toBeNull();
    // Deleting the default connection makes the remaining one the default.
    expect(await bridge.listLlmConnectionsWithStatus()).toMatchObject([{ slug: 'anthropic-api-2', isDefault: true }]);
  });

  // `constructor` is a name that plain objects inherit, so a careless lookup among the templates
  // would find something. An undefined `defaultModel` overrides the "b" of `gateway` and brings in
  // the template's default, which the list a, b lacks. With null for both fields there is no model
  // at all.
  test.each<[string, Partial<LlmConnectionSetup>]>([
    ['Unknown built-in connection slug: constructor.', { slug: 'constructor' }],
    ['Default model "c" is not in the provided model list.', { defaultModel: 'c' }],
    ['Default model "anthropic/claude-opus-4.6" is not in', { defaultModel: undefined }],
    ['Default model is required for compatible endpoints.', { defaultModel: null, models: null }],
  ])('nothing is stored after: %s', async (error, fields) => {
    const { bridge } = await startHandlers();
    expect(await bridge.setupLlmConnection({ ...gateway, credential: KEY, ...fields })).toEqual(failure(error));
    // Checks both stores, because a refused set-up must leave neither a connection nor a key
    // behind.
    expect([await bridge.listLlmConnections(), await getCredentialManager().list()]).toEqual([[], []]);
  });

  test('an address without "http://" works, also in an entry that was written by hand', async () => {
    const { bridge } = await startHandlers();
    const provider = await startFakeProvider({ apiKey: KEY });
    onTestFinished(() => provider.close());
    const typed = provider.url.replace('http://127.0.0.1', 'localhost');
    const address = `http://${typed}`;
    expect(await bridge.testApiConnection(KEY, typed, ['a'])).toEqual({ success: true });
    await bridge.setupLlmConnection({ ...gateway, baseUrl: typed, credential: KEY });
    expect(readFileSync(getConfigPath(), 'utf8')).toContain(address);

    // Takes the scheme out of the saved file again, so the address must also be completed on
    // reading, not just on saving.
    writeFileSync(getConfigPath(), readFileSync(getConfigPath(), 'utf8').replace(address, typed));
    expect(await bridge.listLlmConnections()).toMatchObject([{ baseUrl: address }]);
    expect(await bridge.testLlmConnection(gateway.slug)).toEqual({ success: true });
  });

  test('without a configuration it fails, and keeps no key', async () => {
    const { bridge } = await startHandlers();
    // The file disappears after the start, so the set-up has a key in hand but no configuration to
    // put the connection in.
    rmSync(getConfigPath());
    expect(await bridge.setupLlmConnection({ ...gateway, credential: KEY })).toEqual(failure('No config found'));
    expect(await storedKey()).toBeNull();
  });

  test('a new address removes the key, and other changes keep it', async () => {
    const { bridge } = await startHandlers();
    // Sets up the gateway with its key again before the change, so that no case depends on the one
    // before it. The change itself must succeed, and the result is the key that is left, or null.
    const keyAfter = async (
      change: (stored: NonNullable<Awaited<ReturnType<typeof bridge.getLlmConnection>>>) => unknown,
    ) => {
      await bridge.setupLlmConnection({ ...gateway, credential: KEY });
      for (const stored of await bridge.listLlmConnections()) expect(await change(stored)).toEqual({ success: true });
      return storedKey();
    };
    // A set-up without a credential keeps the stored key as long as the address stays the same.
    expect(await keyAfter(() => bridge.setupLlmConnection(gateway))).toBe(KEY);
    expect(await keyAfter((stored) => bridge.saveLlmConnection({ ...stored, name: 'Renamed' }))).toBe(KEY);
    expect(await keyAfter((stored) => bridge.saveLlmConnection({ ...stored, baseUrl: 'http://other' }))).toBeNull();
    expect(await keyAfter(() => bridge.setupLlmConnection({ ...gateway, baseUrl: 'http://other' }))).toBeNull();
    // Null drops the custom address. That counts as a new address too, so the key goes, and the
    // connection returns to the provider type and default model of its template.
    expect(await keyAfter(({ slug }) => bridge.setupLlmConnection({ slug, baseUrl: null }))).toBeNull();
    expect(await bridge.listLlmConnections()).toMatchObject([
      { providerType: 'anthropic', defaultModel: 'claude-opus-4-6' },
    ]);
  });

  test('the set-up after a sign-in keeps its tokens', async () => {
    const { bridge } = await startHandlers();
    const tokens = { accessToken: 'access', refreshToken: 'refresh' };
    await getCredentialManager().setLlmOAuth('claude-max', tokens);
    // The credential equals the access token already stored. Saving it must not replace the pair,
    // or the refresh token would be lost.
    await bridge.setupLlmConnection({ slug: 'claude-max', baseUrl: null, credential: 'access' });
    expect(await getCredentialManager().getLlmOAuth('claude-max')).toMatchObject(tokens);
    // The tokens were written straight to the store, so no sign-in is under way that the code
    // could belong to.
    expect(await bridge.exchangeClaudeCode('code', 'claude-max')).toEqual(failure('OAuth session expired'));
  });

  test("a workspace's model is removed when its connection does not offer it", async () => {
    const { bridge, workspace } = await startHandlers();
    await bridge.setupLlmConnection(gateway);
    await bridge.setupLlmConnection({ ...gateway, slug: 'anthropic-api-2', models: ['b', 'c'] });
    // Gives the workspace a model, takes the step under test, and reads back which model is left.
    const modelAfter = async (model: string, choose: () => Promise<unknown>) => {
      await bridge.updateWorkspaceSetting(workspace.id, 'model', model);
      await choose();
      return (await bridge.getWorkspaceSettings(workspace.id))?.model;
    };
    // Without a slug the workspace gives up its own connection and follows the default one.
    const choose = (slug?: string) => () => bridge.updateWorkspaceSetting(workspace.id, 'defaultLlmConnection', slug);
    // The default connection offers a and b, the second one b and c. So b survives the move to the
    // second, c is removed on the return to the default, a is removed when the second becomes the
    // default, and c is removed again when the workspace chooses the first.
    expect(await modelAfter('b', choose('anthropic-api-2'))).toBe('b');
    expect(await modelAfter('c', choose())).toBeUndefined();
    expect(await modelAfter('a', () => bridge.setDefaultLlmConnection('anthropic-api-2'))).toBeUndefined();
    expect(
      await modelAfter('c', () => bridge.setWorkspaceDefaultLlmConnection(workspace.id, 'anthropic-api')),
    ).toBeUndefined();
    const move = (baseUrl: string) => () => bridge.setupLlmConnection({ ...gateway, baseUrl, models: ['b'] });
    // The workspace uses `anthropic-api` by now. At the same address, a model that was in no list
    // is kept, even though the list shrinks to b. At a new address, a model outside the list is
    // removed.
    expect(await modelAfter('by-hand', move(gateway.baseUrl))).toBe('by-hand');
    expect(await modelAfter('a', move('http://other'))).toBeUndefined();
  });
});

describe('testing', () => {
  test('each model is asked, with the key in the same header as in a conversation', async () => {
    const { bridge } = await startHandlers();
    const provider = await startFakeProvider({ apiKey: KEY });
    onTestFinished(() => provider.close());
    // The spaces around the key, the slash after the address and the blank model must all be
    // harmless: three entries lead to two requests, for a and b.
    expect(await bridge.testApiConnection(` ${KEY} `, `${provider.url}/`, ['a', ' ', 'b'])).toEqual({ success: true });
    expect(provider.requests).toMatchObject(
      ['a', 'b'].map((model) => ({ body: { model }, headers: { 'x-api-key': KEY } })),
    );
    // The key must travel in `x-api-key` alone, not in a second header as well.
    expect(provider.requests[0]?.headers.authorization).toBeUndefined();
    expect(await bridge.testApiConnection('wrong', provider.url, ['a'])).toEqual(failure('Invalid API key'));
    expect(await bridge.testApiConnection(KEY, provider.url)).toEqual(failure('Please specify a model'));

    await bridge.setupLlmConnection({ ...gateway, baseUrl: provider.url, credential: 'wrong' });
    expect(await bridge.testLlmConnection('anthropic-api')).toEqual(failure('Authentication failed.'));
    // A failed test must not count as a use of the connection.
    expect((await bridge.getLlmConnection('anthropic-api'))?.lastUsedAt).toBeUndefined();
  });

  test('a server that wants no key counts as working everywhere', async () => {
    const { bridge } = await startHandlers();
    // No credential is given, so the successful test is what makes the connection count as signed
    // in, both in the list and in the health check.
    await bridge.setupLlmConnection({ ...gateway, baseUrl: await refusing(200, {}) });
    expect(await bridge.testLlmConnection('anthropic-api')).toEqual({ success: true });
    expect(await bridge.listLlmConnectionsWithStatus()).toMatchObject([
      { isAuthenticated: true, lastUsedAt: expect.any(Number) },
    ]);
    expect(await bridge.getCredentialHealth()).toEqual({ healthy: true, issues: [] });
  });

  test('a server for Codex works when it answers a message, not when it only lists its models', async () => {
    const { bridge } = await startHandlers();
    const provider = await startFakeProvider();
    onTestFinished(() => provider.close());
    const model = 'gpt-5.3-codex';
    const test = async (baseUrl: string) => {
      // Uses the same slug in both calls, so the second set-up moves the existing connection to
      // the other server.
      await bridge.setupLlmConnection({ slug: 'codex-api', baseUrl, models: [model], defaultModel: model });
      return bridge.testLlmConnection('codex-api');
    };
    expect(await test(`${provider.url}/v1`)).toEqual({ success: true });
    expect(provider.requests.at(-1)).toMatchObject({ body: { model } });
    // Lists the wanted model on GET and answers anything else with 404. A test that trusted the
    // list would pass here.
    const listing = await serve(({ method }, response) =>
      method === 'GET' ? response.end(JSON.stringify({ data: [{ id: model }] })) : response.writeHead(404).end(),
    );
    expect(await test(listing)).toEqual(failure('Endpoint not found. Ensure the server supports the Responses API'));
  });

  // A web page or an unknown route points to a wrong address, even with status 200, while a JSON
  // error about the model keeps the address out of the blame. An error in the body counts as a
  // failure whatever the status, and a key that the server repeats is replaced by `[REDACTED]`.
  test.each<[number, string | object, string]>([
    [404, '<html>Our models are elsewhere</html>', 'Endpoint not found.'],
    [200, '<!doctype html><title>Chat</title>', 'Endpoint not found.'],
    [200, { error: 'Unexpected endpoint or method.' }, 'Endpoint not found.'],
    [200, { error: { message: 'Overloaded' } }, 'Model "a" failed validation: 200 Overloaded'],
    [404, { error: { message: 'model: a' } }, 'Model "a" not found.'],
    [404, { error: { message: 'No endpoints found that support tool use' } }, 'does not support tool/function calling'],
    [500, { error: `${KEY} broke us` }, 'Model "a" failed validation: 500 [REDACTED] broke us'],
  ])('a refusal %i %j is explained', async (status, body, error) => {
    const { bridge } = await startHandlers();
    expect(await bridge.testApiConnection(KEY, await refusing(status, body), ['a'])).toEqual(failure(error));
  });

  // The list offers b but not a, so the first case names a. For a failed request the message in
  // the JSON body is preferred; without one, the status has to explain the failure, as in "502 Bad
  // Gateway".
  test.each<[number, string | object, string]>([
    [200, { data: [{ id: 'b' }] }, 'Model "a" not found.'],
    [200, '<html>', 'Failed to parse model list'],
    [403, '', 'API key does not have permission'],
    [500, { error: { message: 'Down' } }, 'Down'],
    [502, '<html>', 'API error: 502 Bad Gateway'],
  ])('a list of models %i %j is explained', async (status, body, error) => {
    const { bridge } = await startHandlers();
    expect(await bridge.testOpenAiConnection(KEY, await refusing(status, body), ['a', 'b'])).toEqual(failure(error));
  });

  test('the test fails if the key cannot be sent, or the server is missing, redirects the request or does not answer', async () => {
    const { bridge } = await startHandlers();
    // Would answer any request happily, so a key that is wrongly sent or a redirect that is
    // wrongly followed shows up as a call.
    const elsewhere = vi.fn<RequestListener>((_, response) => response.end('{}'));
    const location = await serve(elsewhere);
    // Status 307 asks the client to repeat the request with the same method and body at the other
    // address.
    const redirecting = await serve((_, response) => response.writeHead(307, { location }).end());
    for (const ask of [bridge.testApiConnection, bridge.testOpenAiConnection]) {
      // Full-width letters do not fit into an HTTP header. The address is that of the working
      // server, so the final check also proves that nothing was sent.
      expect(await ask('sk-ａｂｃ', location, ['a'])).toEqual(failure('APIキーに全角文字'));
      expect(await ask(KEY, 'http://127.0.0.1:4', ['a'])).toEqual(failure('Cannot connect to API server.'));
      expect(await ask(KEY, redirecting, ['a'])).toEqual(failure('別のアドレスに転送'));
    }
    expect(elsewhere).not.toHaveBeenCalled();

    const clock = new AbortController();
    // The next time limit that is created gets this signal, and the server aborts it once the
    // request arrives. That tests the limit of 60 seconds without waiting for it.
    vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(clock.signal);
    const silent = await serve(() => clock.abort());
    expect(await bridge.testApiConnection(KEY, silent, ['a'])).toEqual(failure('60 秒以内に応答しませんでした'));
  });
});
