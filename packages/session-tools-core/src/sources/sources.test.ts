/*
 * Runs the source tools through `callTool`, as an agent's call would, on a temporary workspace
 * that holds the single source "shop". `sessionWith` sets up the workspace and collects the
 * sign-in requests, while `answering` starts a local API with a fixed status. The tests then look
 * at up to three things: the text of the answer, the requests that reached the callback or the
 * server, and the configuration file afterwards.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ApiSourceConfig, AuthRequest } from '@zorva-agent/core';
import { getSourceCredentialManager } from '@zorva-agent/shared/auth';
import { callTool } from '@zorva-agent/shared/mcp';
import { loadSourceConfig } from '@zorva-agent/shared/sources';
import {
  addSource,
  startApi,
  startReferenceServer,
  temporaryWorkspace,
  type SourceFields,
} from '@zorva-agent/shared/sources/test-sources';
import { describe, expect, onTestFinished, test } from 'vitest';
import { sourceTools } from './index.ts';

/**
 * The icon, the tagline and the guide are there to keep the completeness check free of warnings;
 * without them no test could expect a plain "✓ Validation passed". `fields` comes later in the
 * object, so a test can replace the first two. The guide is short, but that gives only an indented
 * hint, which is no warning.
 */
function sessionWith(fields: SourceFields) {
  const root = temporaryWorkspace();
  const source = addSource(
    root,
    'shop',
    { icon: 'https://shop.example/a.png', tagline: 'Orders', ...fields },
    'A guide',
  );
  // Stands in for the user interface. An empty array after a call proves that no form or browser
  // would have been opened.
  const requests: AuthRequest[] = [];
  const callbacks = { onAuthRequest: (request: AuthRequest) => void requests.push(request) };
  const server = { tools: sourceTools, context: { sessionId: 's', workspacePath: root, callbacks } };
  return {
    source,
    requests,
    // `input` follows the default slug, so a test can pass a slug of its own.
    call: (tool: string, input: object = {}) => callTool(server, tool, { sourceSlug: 'shop', ...input }),
    config: () => loadSourceConfig(root, 'shop'),
  };
}

/**
 * Refuses HEAD with 405, so a source without a credential gets `status` only through the GET that
 * follows. This way the tests also cover the second request of the probe.
 */
async function answering(status: number) {
  const server = await startApi(({ method }, response) => response.writeHead(method === 'HEAD' ? 405 : status).end());
  onTestFinished(server.close);
  return server;
}

/**
 * "custom" is also what a loaded configuration has if its file names no provider.
 */
const api = (fields: Partial<ApiSourceConfig>, provider = 'custom'): SourceFields => ({
  provider,
  api: { baseUrl: 'https://shop.example', authType: 'bearer', ...fields },
});
const mcp = (authType: 'oauth' | 'bearer', url = 'https://shop.example/mcp'): SourceFields => ({
  mcp: { url, authType },
});

// The slug leads out of the folder and back to a source that does exist, so a tool that merely
// joined the paths would find it. `mode` is there for the credential tool, which requires it.
test.each(sourceTools.map(({ name }) => name))('%s finds no source outside its folder', async (tool) => {
  const { text } = await sessionWith(api({})).call(tool, { sourceSlug: '../sources/shop', mode: 'bearer' });
  expect(text).toMatch(/^\[ERROR] Source '\.\.\/sources\/shop' not found/);
});

describe('source_test', () => {
  test.each(['stdio', 'sse', 'http'] as const)('lists the tools of a server over %s', async (transport) => {
    const server = await startReferenceServer(transport);
    onTestFinished(server.close);
    // Starts with an earlier failure, to show that a success replaces the status and also removes
    // the old error.
    const { call, config } = sessionWith({ mcp: server.mcp, connectionStatus: 'failed', connectionError: 'Earlier' });
    // `[^]*` also matches line breaks, and the `$` makes sure that the verdict is the end of the
    // report.
    expect((await call('source_test')).text).toMatch(/Tools available: 13\n[^]*✓ Validation passed\*\*$/);
    expect(config()).toMatchObject({ connectionStatus: 'connected', lastTestedAt: expect.any(Number) });
    expect(config()?.connectionError).toBeUndefined();
  });

  // A 404 or 500 proves nothing about the source, so the expected status is undefined, as it was
  // before the test. The 401 is a failure because a credential was sent.
  test.each([
    [200, '✓ Validation passed**', 'connected'],
    [404, '⚠ Validation passed with warnings', undefined],
    [500, '⚠ Validation passed with warnings', undefined],
    [401, '✗ Validation failed', 'failed'],
  ])('an API that answers %i to its configured test request', async (status, verdict, connectionStatus) => {
    const { url, requests } = await answering(status);
    // Appended directly to the base address, this path would extend the host name and send the
    // credential elsewhere. The expected URL "/.evil.example/" shows that it stays a path on the
    // same host.
    const testEndpoint = { method: 'POST', path: '.evil.example/', body: { a: 1 }, headers: { b: '2' } } as const;
    const fields = api({ baseUrl: url, authScheme: 'Token', defaultHeaders: { c: '3' }, testEndpoint });
    const { call, config, source } = sessionWith({ ...fields, isAuthenticated: true });
    // Without a saved credential, the 401 row would give a warning instead of an error.
    await getSourceCredentialManager().save(source, { value: 'k3y-1' });
    expect(await call('source_test')).toEqual({ text: expect.stringContaining(verdict), isError: status === 401 });
    // `toMatchObject` also compares the length of an array, so this shows that exactly one request
    // was sent, with the method, the body and both kinds of headers from the configuration.
    expect(requests).toMatchObject([
      {
        method: 'POST',
        url: '/.evil.example/',
        body: '{"a":1}',
        headers: { authorization: 'Token k3y-1', b: '2', c: '3' },
      },
    ]);
    expect(config()?.connectionStatus).toBe(connectionStatus);
  });

  test.each([
    [200, (url: string) => api({ baseUrl: url }), '✓ API endpoint reachable'],
    [401, (url: string) => mcp('bearer', url), '⚠ MCP server requires authentication'],
  ])('a missing sign-in is a warning, and the source keeps its status (%i)', async (status, fields, line) => {
    // The 200 row is the interesting one: the connection succeeds, yet "needs_auth" must not
    // become "connected", because the user still has to sign in.
    const { call, config } = sessionWith({ ...fields((await answering(status)).url), connectionStatus: 'needs_auth' });
    const { text } = await call('source_test');
    expect(text).toContain(line);
    expect(text).toMatch(/⚠ Source not authenticated\n {2}Use source_credential_prompt[^]*passed with warnings/);
    expect(config()?.connectionStatus).toBe('needs_auth');
  });

  test("an MCP server gets the source's token", async () => {
    const { url, requests } = await answering(401);
    const { call, source } = sessionWith({ ...mcp('bearer', url), isAuthenticated: true });
    await getSourceCredentialManager().save(source, { value: 'k3y-1' });
    // The same status as in the test above, but here a token is stored, so the 401 means that the
    // server refused it. That gives a ✗ instead of a ⚠.
    expect((await call('source_test')).text).toContain('✗ Authentication failed');
    expect(requests[0]).toMatchObject({ url: '/mcp', headers: { authorization: 'Bearer k3y-1' } });
  });

  test('an invalid file is reported and not changed', async () => {
    // "yes" is no valid value for `enabled`, but the source still loads and its folder exists. The
    // failure therefore comes from the schema alone.
    const { call, source } = sessionWith({ local: { path: '~' }, enabled: 'yes' });
    const read = () => readFileSync(join(source.folderPath, 'config.json'), 'utf8');
    const before = read();
    expect((await call('source_test')).text).toMatch(
      /✗ Config schema invalid:\n {2}- enabled: [^]*Type: Directory[^]*failed/,
    );
    // Compares the whole text, so even a new `lastTestedAt` would be noticed.
    expect(read()).toBe(before);
  });
});

describe('the form for a credential', () => {
  const twoHeaders = api({ authType: 'header', headerNames: ['A', 'B'] });

  // The first row asks for "header" and gets "multi-header", because the configured names decide.
  // The second shows that `passwordRequired: false` is accepted and passed on for basic auth. The
  // third shows that the agent's hint and the server's address reach the form.
  test.each<[SourceFields, object, object]>([
    [twoHeaders, { mode: 'header' }, { mode: 'multi-header', headerNames: ['A', 'B'] }],
    [api({ authType: 'basic' }), { mode: 'basic', passwordRequired: false }, { passwordRequired: false }],
    [mcp('bearer'), { mode: 'bearer', hint: 'There' }, { hint: 'There', sourceUrl: 'https://shop.example/mcp' }],
  ])('is shown with the fields that the source needs (%#)', async (fields, input, request) => {
    const { call, requests } = sessionWith(fields);
    expect((await call('source_credential_prompt', input)).text).toContain("Authentication requested for 'SHOP'");
    expect(requests).toMatchObject([{ type: 'credential', sessionId: 's', sourceSlug: 'shop', ...request }]);
  });

  // Rows with `twoHeaders` cover both ways in which the names can differ: A and C has the right
  // length but lacks B, and the empty list has the wrong length. The empty list also shows that it
  // is not replaced by the configured names.
  test.each<[SourceFields, object, string]>([
    [api({}), { mode: 'basic' }, 'Use mode "bearer"'],
    [api({ authType: 'basic' }), { mode: 'header' }, 'Use mode "basic"'],
    [api({ authType: 'none' }), { mode: 'bearer' }, 'api.authType'],
    [api({}), { mode: 'bearer', passwordRequired: true }, 'only applies to basic'],
    [api({ authType: 'header' }), { mode: 'multi-header' }, 'api.headerNames'],
    [twoHeaders, { mode: 'header', headerNames: ['A', 'C'] }, 'api.headerNames'],
    [twoHeaders, { mode: 'header', headerNames: [] }, 'api.headerNames'],
    [mcp('bearer'), { mode: 'basic' }, 'Use mode "bearer"'],
    [{ mcp: { transport: 'stdio', command: 'x' } }, { mode: 'bearer' }, 'mcp.env'],
    [{ local: { path: '/' } }, { mode: 'bearer' }, 'local folder'],
  ])('is refused if the source could not use the credential (%#)', async (fields, input, advice) => {
    const { call, requests } = sessionWith(fields);
    expect(await call('source_credential_prompt', input)).toEqual({
      isError: true,
      text: expect.stringContaining(advice),
    });
    // An error alone would not be enough: the form must not have been shown either.
    expect(requests).toEqual([]);
  });

  // The credential store refuses such a source on its own, independently of the check in the
  // credential tool.
  test('a credential is not stored if there is no server for it', async () => {
    const { source } = sessionWith({ mcp: { transport: 'stdio', command: 'x' } });
    await expect(getSourceCredentialManager().save(source, { value: 'k3y' })).rejects.toThrow('takes no credential');
  });
});

describe('a sign-in in the browser', () => {
  // Has its own client id and secret, so `prepare` finds a configured client. It names no service,
  // so "gmail" in the table below must come from the address.
  const google = api(
    { baseUrl: 'https://gmail.googleapis.com', googleOAuthClientId: 'i', googleOAuthClientSecret: 's' },
    'google',
  );

  // The first column completes the tool's name: "google_" gives source_google_oauth_trigger, and
  // an empty one gives the tool for MCP sources. A row without a fourth column expects that no
  // request is made. The rows for Slack stop at different steps: the auth type "none" at the OAuth
  // check, the foreign address at the host check, and the MCP source in `prepare`.
  test.each<[string, SourceFields, string, object?]>([
    ['', mcp('oauth'), 'OAuth authentication requested', { type: 'oauth' }],
    ['', mcp('bearer'), 'does not use OAuth'],
    ['', api({}), 'is not an MCP source'],
    ['google_', google, 'Google OAuth requested', { type: 'oauth-google', service: 'gmail' }],
    ['google_', api({}, 'google'), 'credentials not configured'],
    ['slack_', api({ authType: 'none' }, 'slack'), 'does not use OAuth'],
    ['google_', api({}), 'Add "provider": "google"'],
    [
      'slack_',
      api({ baseUrl: 'https://slack.com/api' }, 'slack'),
      'Slack OAuth requested',
      { type: 'oauth-slack', service: 'full' },
    ],
    ['slack_', api({}, 'slack'), 'is only for APIs of Slack'],
    ['slack_', { ...mcp('oauth'), provider: 'slack' }, 'only works with API sources'],
    [
      'microsoft_',
      api({ baseUrl: 'https://graph.microsoft.com', microsoftService: 'teams' }, 'microsoft'),
      'requested',
      { service: 'teams' },
    ],
    ['microsoft_', api({}, 'microsoft'), 'Cannot determine Microsoft service'],
  ])('source_%soauth_trigger (%#)', async (provider, fields, answer, request) => {
    const { call, requests } = sessionWith(fields);
    expect((await call(`source_${provider}oauth_trigger`)).text).toContain(answer);
    expect(requests).toMatchObject(request ? [request] : []);
  });

  test('is requested again only when the token has expired', async () => {
    const { call, source } = sessionWith({ ...google, isAuthenticated: true });
    await getSourceCredentialManager().save(source, { value: 't' });
    expect((await call('source_google_oauth_trigger')).text).toContain('already authenticated');
    // Replaces the token with one that expired long ago. The source is still marked as
    // authenticated, so only the look at the token itself can lead to a new request.
    await getSourceCredentialManager().save(source, { value: 't', expiresAt: 1 });
    expect((await call('source_google_oauth_trigger')).text).toContain('requested');
  });
});
