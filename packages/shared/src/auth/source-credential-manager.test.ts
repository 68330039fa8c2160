/*
 * Runs sign-in, refresh, storage and deletion of source credentials from end to end, with a local
 * test provider in place of Google, Slack, Microsoft and an MCP server. Before each test the
 * settings point to a new provider and its `browse` replaces the browser, so a sign-in passes
 * through consent page, callback and token endpoint without a person. Tests change the provider's
 * answers to cause a fault, then compare the returned value, what was stored and which requests
 * arrived. The settings and the log are shared by all tests, so they are reset around each one.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { ApiSourceConfig, FolderSourceConfig, LoadedSource, StoredCredential } from '@zorva-agent/core';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getCredentialManager } from '../credentials/index.ts';
import { allowCredentialWrites, blockCredentialWrites } from '../credentials/test-obstacle.ts';
import { deleteSource, ensureSourcesDir, loadSource, loadSourceConfig, saveSourceConfig } from '../sources/index.ts';
import { asLogText, enableDebug, redirectLog } from '../utils/index.ts';
import { oauthSettings } from './oauth-settings.ts';
import { setUrlOpener } from './open-url.ts';
import { getSourceCredentialManager } from './source-credential-manager.ts';
import { TestProvider, type ProviderAnswer } from './test-provider.ts';

const manager = getSourceCredentialManager();
/**
 * A copy, because `beforeEach` overwrites the shared object in place and `afterEach` has to write
 * the earlier values back.
 */
const settings = { ...oauthSettings };
const logged: string[] = [];
let provider: TestProvider;
let workspace: string;

// Log entries are collected as text, so that tests can search them for secrets and for an expected
// failure message.
enableDebug();
redirectLog(({ values }) => logged.push(values.map(asLogText).join(' ')));

beforeEach(async () => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  logged.length = 0;
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
  ensureSourcesDir(workspace);
  provider = await TestProvider.start();
  setUrlOpener(provider.browse);
  const { url } = provider;
  // The relay's address ends with a slash on purpose: the sign-in to Slack has to remove it, or
  // the callback path registered below would not match.
  Object.assign(oauthSettings, {
    GOOGLE_AUTH_URL: `${url}/google/auth`,
    GOOGLE_TOKEN_URL: `${url}/google/token`,
    GOOGLE_USERINFO_URL: `${url}/google/me`,
    GOOGLE_OAUTH_CLIENT_ID: 'google-client',
    GOOGLE_OAUTH_CLIENT_SECRET: 'google-secret',
    SLACK_AUTH_URL: `${url}/slack/authorize`,
    SLACK_TOKEN_URL: `${url}/slack/access`,
    SLACK_RELAY_BASE_URL: `${url}/`,
    SLACK_OAUTH_CLIENT_ID: 'slack-client',
    SLACK_OAUTH_CLIENT_SECRET: 'slack-secret',
    MICROSOFT_AUTH_URL: `${url}/microsoft/authorize`,
    MICROSOFT_TOKEN_URL: `${url}/microsoft/token`,
    MICROSOFT_GRAPH_ME_URL: `${url}/microsoft/me`,
    MICROSOFT_OAUTH_CLIENT_ID: 'microsoft-client',
  });
  // Slack nests the user's tokens in the answer to a sign-in, but not in the answer to a refresh.
  provider.tokenAnswer = (tokens) =>
    provider.requests.at(-1)?.fields.grant_type ? tokens : { authed_user: tokens, team: { name: 'Team' } };
  // The email comes only with a bearer token that starts with "access-". A sign-in that returns
  // the email has therefore used the token it just received.
  provider.answers.set('/google/me', ({ headers }) =>
    headers.authorization?.startsWith('Bearer access-') ? { body: { email: 'ann@example.com' } } : { status: 401 },
  );
  // With `mail` null, the email in the result can only come from `userPrincipalName`.
  provider.answers.set('/microsoft/me', () => ({ body: { mail: null, userPrincipalName: 'ann@example.com' } }));
  // Plays the relay. It takes the port out of the query and redirects the browser to the callback
  // server on that port with the remaining fields, such as code and state.
  provider.answers.set('/auth/slack/callback', ({ fields: { port, ...fields } }) => ({
    status: 302,
    headers: { Location: `http://localhost:${port}/callback?${new URLSearchParams(fields)}` },
  }));
});

// Real timers come back here because one test replaces them and may fail before its end. The URL
// opener needs no reset, since `beforeEach` sets it again.
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  provider.close();
  Object.assign(oauthSettings, settings);
});

/**
 * Reads the source back after saving it, so that tests pass the manager a source as it is loaded
 * from the workspace.
 */
function save(config: FolderSourceConfig): LoadedSource {
  saveSourceConfig(workspace, config);
  const source = loadSource(workspace, config.slug);
  if (!source) throw new Error('The source is not there');
  return source;
}

/**
 * Slug and provider are the same word, so a test can use one name both to choose the provider and
 * to load the stored configuration.
 */
const named = (name: string) => ({ id: `${name}_1`, name, slug: name, provider: name, enabled: true });

const addApi = (provider: string, api: Partial<ApiSourceConfig>) =>
  save({ ...named(provider), type: 'api', api: { baseUrl: 'https://api.example', authType: 'bearer', ...api } });

/**
 * These are functions because `workspace` and `provider` have no value until `beforeEach` has run.
 * The Google and Microsoft addresses have paths from which the service can be inferred, so no
 * service needs to be configured.
 */
const sources = {
  google: () => addApi('google', { baseUrl: 'https://www.googleapis.com/gmail/v1/users/me/messages' }),
  slack: () => addApi('slack', { baseUrl: 'https://slack.com/api' }),
  microsoft: () => addApi('microsoft', { baseUrl: 'https://graph.microsoft.com/v1.0/me/mailFolders/inbox' }),
  notes: () => save({ ...named('notes'), type: 'mcp', mcp: { url: `${provider.url}/mcp`, authType: 'oauth' } }),
};

async function signIn(name: keyof typeof sources): Promise<LoadedSource> {
  const source = sources[name]();
  expect(await manager.authenticate(source)).toMatchObject({ success: true });
  return source;
}

/**
 * Reads the configuration again, so that an assertion covers what was stored and not what the
 * source object in hand says.
 */
const statusOf = ({ config }: LoadedSource) => loadSourceConfig(workspace, config.slug)?.connectionStatus;

/**
 * Lists the values of one field over all requests in the order of arrival. Requests without the
 * field add nothing, so an empty list means that it was never sent.
 */
const asked = (field: string) => provider.requests.flatMap(({ fields }) => fields[field] ?? []);

/** Replaces fields of the stored credential. */
async function change(source: LoadedSource, fields: Partial<StoredCredential>): Promise<void> {
  // A field given as undefined replaces the stored one, which is how tests take away a refresh
  // token or a client id.
  const credential = await manager.load(source);
  if (!credential) throw new Error('There is no credential');
  await manager.save(source, { ...credential, ...fields });
}

/** Shortens every time limit to 50 ms. */
function shortenTimeLimits(): void {
  // The original function is kept before the spy replaces it. Otherwise the replacement would call
  // itself without end.
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout(50));
}

test.each([
  ['google', { email: 'ann@example.com' }],
  ['slack', { workspace: 'Team' }],
  ['microsoft', { email: 'ann@example.com' }],
  ['notes', {}],
] as const)('a person signs in to %s once; the tokens are refreshed from then on', async (name, account) => {
  const source = sources[name]();
  expect(await manager.authenticate(source)).toEqual({ success: true, ...account });
  expect(provider.pages.at(-1)?.text).toContain('Authorization successful');
  expect(statusOf(source)).toBe('connected');
  let token = await manager.getToken(source);
  expect(token).toMatch(/^access-/);
  // Refreshes twice. The second refresh needs the new refresh token, because each one works only once.
  for (const _ of [1, 2]) {
    const next = await manager.refresh(source);
    expect(next).toMatch(/^access-/);
    expect(next).not.toBe(token);
    token = next;
    expect(await manager.getToken(source)).toBe(token);
  }
  // The pattern finds issued tokens and codes by their form, such as "access-1". The code
  // verifiers are random, so they are taken from the requests that carried them.
  const secrets = [/(access|refresh|code)-\d/, ...asked('code_verifier'), 'google-secret'];
  for (const secret of secrets) expect(logged.join()).not.toMatch(secret);
});

test.each(['google', 'slack', 'microsoft'])(
  'an MCP server of %s uses the sign-in for MCP servers, and not that of the provider',
  async (name) => {
    const source = save({ ...named(name), type: 'mcp', mcp: { url: `${provider.url}/mcp`, authType: 'oauth' } });
    expect(await manager.authenticate(source)).toEqual({ success: true });
    expect(await manager.refresh(source)).toMatch(/^access-/);
    // One sign-in and one refresh send a client id three times. Had the provider's own sign-in
    // been used, the name would be one from the settings, such as 'google-client'.
    expect(asked('client_id')).toEqual(['client-1', 'client-1', 'client-1']);
  },
);

// The Google host names no known service, so its scopes come from the source, with the one for the
// email added. For Slack, the configured service wins over 'full'. The Microsoft address has no
// path, so only the configuration can decide. Slack joins scopes with commas, the others with
// spaces.
test.each<[string, Partial<ApiSourceConfig>, string, string]>([
  [
    'google',
    { baseUrl: 'https://people.googleapis.com', googleScopes: ['own'] },
    'scope',
    'own https://www.googleapis.com/auth/userinfo.email',
  ],
  [
    'slack',
    { baseUrl: 'https://slack.com/api', slackService: 'channels' },
    'user_scope',
    'channels:read,channels:history,groups:read,groups:history',
  ],
  [
    'microsoft',
    { baseUrl: 'https://graph.microsoft.com', microsoftService: 'onedrive' },
    'scope',
    'https://graph.microsoft.com/Files.ReadWrite https://graph.microsoft.com/User.Read offline_access',
  ],
])('%s is asked for the scopes that the source needs', async (name, api, field, scopes) => {
  await manager.authenticate(addApi(name, api));
  expect(asked(field)).toEqual([scopes]);
});

// Each address resembles one of the provider's in a single respect: the path, the beginning of the
// host, the text before an "@", or the end of the host. The fourth has the right host but no
// HTTPS.
test.each([
  ['google', 'https://api.example/gmail/v1'],
  ['google', 'https://googleapis.com.example'],
  ['google', 'https://www.googleapis.com@api.example'],
  ['google', 'http://www.googleapis.com/gmail/v1'],
  ['slack', 'https://notslack.com/api'],
  ['microsoft', 'https://login.microsoft.example/v1.0/me/messages'],
])('the tokens of %s are not sent to %s', async (name, baseUrl) => {
  // The services are set explicitly, so that the sign-in cannot fail for want of a service and the
  // address is the only reason left.
  const source = addApi(name, { baseUrl, googleService: 'gmail', microsoftService: 'outlook' });
  const error = expect.stringContaining('is only for APIs of');
  expect(await manager.authenticate(source)).toEqual({ success: false, error });
  // Saved directly, since no sign-in can succeed here. Without a refresh token, the refresh would
  // end before it had anything to send, and the test would prove nothing.
  await manager.save(source, { value: 'earlier', refreshToken: 'earlier' });
  expect(await manager.refresh(source)).toBeNull();
  expect(loadSourceConfig(workspace, name)).toMatchObject({ connectionStatus: 'needs_auth', connectionError: error });
  // Even the consent page was not opened, so the address is checked before the first request.
  expect(provider.requests).toEqual([]);
});

test('a refresh token is kept if the answer contains no new one', async () => {
  const source = await signIn('google');
  const before = await manager.load(source);
  provider.tokenAnswer = () => ({ access_token: 'new' });
  expect(await manager.refresh(source)).toBe('new');
  // The old expiry has to go with the old token. The answer gives no lifetime, and keeping the
  // earlier time would make the new token seem to expire at a moment that was never meant for it.
  const { value: _, expiresAt: __, ...kept } = before ?? {};
  expect(await manager.load(source)).toEqual({ ...kept, value: 'new' });
});

describe('a failed sign-in gives the reason, and stores nothing', () => {
  // The table is built while the tests are collected, before a provider exists. Sources and faults
  // are therefore functions that run inside the test.
  test.each<[string, () => LoadedSource, () => unknown, string]>([
    ['the person says no', sources.google, () => (provider.consent = 'denied'), 'The person said no'],
    [
      'the token endpoint fails',
      sources.microsoft,
      () => provider.answers.set('/microsoft/token', ({ fields }) => ({ status: 503, body: `Not ${fields.code}` })),
      'Token exchange failed: 503 - Not …',
    ],
    [
      'Slack refuses the code',
      sources.slack,
      () => provider.answers.set('/slack/access', () => ({ body: { ok: false, error: 'invalid_code' } })),
      'Slack token exchange failed: invalid_code',
    ],
    [
      'the token endpoint hangs',
      sources.google,
      () => {
        // This promise never settles, so only the time limit can end the request.
        provider.answers.set('/google/token', () => new Promise(() => {}));
        shortenTimeLimits();
      },
      'Token exchange failed: Request timeout',
    ],
    [
      'there is no client',
      sources.google,
      () => (oauthSettings.GOOGLE_OAUTH_CLIENT_SECRET = ''),
      'Google OAuth not configured.',
    ],
    [
      'Slack has no way back to this machine',
      sources.slack,
      () => (oauthSettings.SLACK_RELAY_BASE_URL = undefined),
      'Set SLACK_RELAY_BASE_URL environment variable.',
    ],
    [
      'the service is not known',
      () => addApi('google', { baseUrl: 'https://people.googleapis.com' }),
      () => {},
      'Cannot determine Google service for source',
    ],
    [
      'the source has no sign-in',
      () => addApi('other', {}),
      () => {},
      'Source other does not use OAuth authentication',
    ],
  ])('when %s', async (_, addSource, arrange, error) => {
    const source = addSource();
    arrange();
    const onError = vi.fn();
    const result = await manager.authenticate(source, { onStatus: () => {}, onError });
    expect(result).toEqual({ success: false, error: expect.stringContaining(error) });
    // The callback and the result have to give the same text, because a caller may show either.
    expect(onError).toHaveBeenCalledWith(result.error);
    expect(await manager.load(source)).toBeNull();
    expect(statusOf(source)).toBeUndefined();
  });

  test('when the source is deleted meanwhile', async () => {
    const source = sources.google();
    // Deletes the source after the sign-in has begun but before the provider is visited. Consent
    // then succeeds, so what must fail is storing a credential for a source that is gone.
    setUrlOpener(async (url) => {
      deleteSource(workspace, 'google');
      await provider.browse(url);
    });
    expect(await manager.authenticate(source)).toMatchObject({ success: false });
    expect(await manager.load(source)).toBeNull();
  });
});

test('an abandoned sign-in ends, and a callback that belongs to no sign-in changes nothing', async () => {
  // Only these two functions are faked, so that requests to the local servers go on as usual while
  // the test controls the waiting time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  provider.consent = 'left open';
  const flow = manager.authenticate(sources.google());
  // The page has to be loaded first, because the redirect address used next is read from that
  // request.
  await expect.poll(() => provider.pages).toHaveLength(1);
  // The wrong state is answered with status 400, but the sign-in goes on waiting. If it ended
  // here, the error below would not be the timeout.
  await provider.browse(`${asked('redirect_uri')[0]}?code=stolen&state=wrong`);
  expect(provider.pages[1]).toMatchObject({ status: 400, text: expect.stringContaining('State mismatch') });
  // Ten minutes are 600,000 ms, enough for the callback server to give up.
  vi.advanceTimersByTime(10 * 60_000);
  expect(await flow).toEqual({ success: false, error: 'OAuth timeout - no callback received' });
  // No code reached the token endpoint, not even the one from the foreign callback.
  expect(asked('code')).toEqual([]);
});

describe('refreshing', () => {
  // Computed once when the tests are collected. It is already 1 ms in the past then, so it counts
  // as expired whenever a test uses it.
  const expired = { expiresAt: Date.now() - 1 };
  const tokenPath = { google: '/google/token', slack: '/slack/access', microsoft: '/microsoft/token', notes: '/token' };

  test('happens once for simultaneous calls', async () => {
    const source = await signIn('microsoft');
    // The second call gets a copy of the source, so the calls cannot be joined by comparing
    // objects. Two separate requests would send the same refresh token twice, and it works only
    // once.
    const tokens = await Promise.all([manager.refresh(source), manager.refresh({ ...source })]);
    expect(new Set(tokens).size).toBe(1);
    expect(asked('refresh_token')).toHaveLength(1);
  });

  // A refusal is recognised by the provider's error code and not by the status alone: Slack sends
  // its refusal with a success status.
  test.each<[keyof typeof sources, ProviderAnswer, string]>([
    ['google', { status: 400, body: { error: 'invalid_grant' } }, 'invalid_grant'],
    ['slack', { body: { ok: false, error: 'invalid_refresh_token' } }, 'invalid_refresh_token'],
    ['notes', { status: 401, body: { error: 'invalid_client' } }, 'invalid_client'],
  ])('asks for a new sign-in when %s refuses', async (name, answer, reason) => {
    const source = await signIn(name);
    provider.answers.set(tokenPath[name], () => answer);
    expect(await manager.refresh(source)).toBeNull();
    expect(loadSourceConfig(workspace, name)).toMatchObject({
      isAuthenticated: false,
      connectionStatus: 'needs_auth',
      connectionError: expect.stringMatching(`^Token refresh failed: .*${reason}$`),
    });
    // The refused credential stays stored. Only the source's status tells the person to sign in
    // again.
    expect(await manager.load(source)).not.toBeNull();
  });

  // None of these answers carries an error code from the provider, so they say nothing about the
  // refresh token. Even a 403 with plain text counts as a passing fault.
  test.each<[string, keyof typeof sources, () => unknown]>([
    ['is out of reach', 'google', () => provider.close()],
    ['is out of reach, and the address for refreshing is not stored', 'notes', () => provider.close()],
    ['is busy', 'slack', () => provider.answers.set('/slack/access', () => ({ status: 429, body: 'Later' }))],
    [
      'is blocked by a firewall',
      'google',
      () => provider.answers.set('/google/token', () => ({ status: 403, body: 'Blocked' })),
    ],
    ['fails', 'microsoft', () => provider.answers.set('/microsoft/token', () => ({ status: 500 }))],
    [
      'does not answer',
      'microsoft',
      () => {
        provider.answers.set('/microsoft/token', () => new Promise(() => {}));
        shortenTimeLimits();
      },
    ],
  ])('keeps the sign-in when the provider %s', async (_, name, arrange) => {
    const source = await signIn(name);
    const token = await manager.getToken(source);
    arrange();
    // The old token has not expired yet, so a failed refresh still returns it. Once it has
    // expired, the result is null, but the source stays connected and a later refresh can succeed.
    expect(await manager.refresh(source)).toBe(token);
    await change(source, expired);
    expect(await manager.refresh(source)).toBeNull();
    expect(statusOf(source)).toBe('connected');
  });

  describe.each(['accepts', 'refuses'])('while the provider %s', (answer) => {
    // Runs the event inside the token endpoint's handler, when the refresh has read the old
    // credential but has no answer yet. Whatever the answer is, it then concerns a credential that
    // has been replaced or deleted.
    async function refreshDuring(event: (source: LoadedSource) => Promise<unknown>): Promise<LoadedSource> {
      const source = await signIn('google');
      provider.answers.set('/google/token', async () => {
        await event(source);
        return answer === 'accepts' ? { body: { access_token: 'late' } } : { status: 400 };
      });
      await manager.refresh(source);
      return source;
    }

    // An accepted refresh must not overwrite the newer token with 'late', and a refused one must
    // not mark the newer sign-in as needing another.
    test('a newer sign-in is kept', async () => {
      const newer = { value: 'newer', refreshToken: 'newer' };
      const source = await refreshDuring((signedIn) => manager.save(signedIn, newer));
      expect(await manager.load(source)).toMatchObject(newer);
      expect(statusOf(source)).toBe('connected');
    });

    // Storing the late token would bring back a credential that had been removed.
    test('a deleted credential stays deleted', async () => {
      const source = await refreshDuring(() => manager.delete(workspace, 'google'));
      expect(await manager.load(source)).toBeNull();
    });
  });

  test('returns the new token even if it cannot be stored', async () => {
    const source = await signIn('google');
    // Writing is blocked only once the refresh has arrived, because the sign-in before it has to
    // store its credential. `finally` lifts the block even if the refresh throws, so later tests
    // can write again.
    provider.answers.set('/google/token', () => {
      blockCredentialWrites();
      return { body: { access_token: 'new' } };
    });
    const token = await manager.refresh(source).finally(allowCredentialWrites);
    expect(token).toBe('new');
    expect(logged.filter((text) => text.startsWith('Failed to store the new token'))).toHaveLength(1);
  });

  describe('of an MCP server uses the provider that issued the tokens', () => {
    /** Changes the server's metadata, so that it names the other provider for sign-ins. */
    async function signInAndMove(): Promise<[LoadedSource, TestProvider]> {
      const source = await signIn('notes');
      const other = await TestProvider.start();
      // `afterEach` closes only the provider in the shared variable, so this second one needs its
      // own cleanup.
      onTestFinished(() => other.close());
      const url = `${other.url}/.well-known`;
      for (const name of ['oauth-protected-resource', 'oauth-authorization-server']) {
        // Passes on the other provider's metadata unchanged, so the MCP server now points to its
        // endpoints, while the stored credential still belongs to the first provider.
        provider.answers.set(`/.well-known/${name}`, async () => ({
          body: await (await fetch(`${url}/${name}`)).text(),
        }));
      }
      return [source, other];
    }

    test('even if the server now names another provider', async () => {
      const [source, other] = await signInAndMove();
      expect(await manager.refresh(source)).toMatch(/^access-/);
      // With the known endpoint gone, a refresh has a reason to look at the metadata again, which
      // names the other provider. The refresh token must not be sent there.
      provider.answers.set('/token', () => ({ status: 404 }));
      await manager.refresh(source);
      expect(other.requests.filter(({ path }) => path === '/token')).toEqual([]);
    });

    test('even if that provider has moved its endpoint', async () => {
      const source = await signIn('notes');
      provider.answers.set('/token', () => ({ status: 404 }));
      // The new endpoint belongs to the same provider, so it may be used. It is stored as well,
      // which saves later refreshes the failed attempt at the old one.
      provider.answers.set('/.well-known/oauth-authorization-server', () => ({
        body: { authorization_endpoint: `${provider.url}/auth`, token_endpoint: `${provider.url}/v2/token` },
      }));
      expect(await manager.refresh(source)).toMatch(/^access-/);
      expect((await manager.load(source))?.issuer?.tokenEndpoint).toBe(`${provider.url}/v2/token`);
    });

    test('which the first refresh stores, if an earlier version stored only the tokens', async () => {
      const source = await signIn('notes');
      const { issuer } = (await manager.load(source)) ?? {};
      // Leaves a credential without its issuer. The refresh has to find the provider through the
      // metadata, and the result must equal what the sign-in had stored.
      await change(source, { issuer: undefined });
      expect(await manager.refresh(source)).toMatch(/^access-/);
      expect((await manager.load(source))?.issuer).toEqual(issuer);
    });
  });

  test('asks for a new sign-in if the client of an MCP server is not stored', async () => {
    const source = await signIn('notes');
    await change(source, { clientId: undefined });
    expect(await manager.refresh(source)).toBeNull();
    expect(loadSourceConfig(workspace, 'notes')?.connectionError).toBe('Missing clientId for token refresh');
  });

  test('is not tried without a refresh token', async () => {
    const source = await signIn('slack');
    // The token has expired and cannot be renewed, so both calls return null. Nothing was refused,
    // so the status does not change.
    await change(source, { ...expired, refreshToken: undefined });
    expect(await manager.getToken(source)).toBeNull();
    expect(await manager.refresh(source)).toBeNull();
    expect(asked('refresh_token')).toEqual([]);
    expect(statusOf(source)).toBe('connected');
  });
});

test('deleting removes every kind of credential of that source only', async () => {
  const credentials = getCredentialManager();
  const id = { workspaceId: basename(workspace), sourceId: 'notes' };
  const types = ['source_oauth', 'source_bearer', 'source_apikey', 'source_basic'] as const;
  // Each differs from the deleted source in one part of its id. 'notes-2' begins with 'notes', so
  // it would be lost if ids were compared by their beginning.
  const others = [
    { ...id, type: types[0], sourceId: 'notes-2' },
    { ...id, type: types[0], workspaceId: 'other' },
  ];
  for (const own of [...types.map((type) => ({ ...id, type })), ...others]) {
    await credentials.set(own, { value: 'secret' });
  }
  await manager.delete(workspace, 'notes');
  expect(await credentials.list(id)).toEqual([]);
  for (const other of others) expect(await credentials.get(other)).not.toBeNull();
});

test('an MCP token that the person typed in is used, whatever the configuration says', async () => {
  const source = sources.notes();
  // Overwrites the same source with another `authType`, while `source` keeps the earlier
  // configuration. Both therefore refer to one slug but to different kinds of credential.
  const typed = save({ ...named('notes'), type: 'mcp', mcp: { url: provider.url, authType: 'bearer' } });
  await manager.save(typed, { value: 'typed' });
  // The OAuth source has no credential of its own yet, so it falls back to the typed token. After
  // the sign-in both kinds are stored, and each configuration gets its own.
  expect(await manager.getToken(source)).toBe('typed');
  await manager.save(source, { value: 'signed in' });
  expect(await manager.getToken(source)).toBe('signed in');
  expect(await manager.getToken(typed)).toBe('typed');
});

// Stored text is parsed only if the configuration calls for several values and all are there.
// Otherwise it is returned as it is: a key that looks like JSON stays text, as does an object
// without header 'b'. An empty password counts as present.
test.each<[string, Partial<ApiSourceConfig>, string, unknown]>([
  ['a key', { authType: 'header' }, '{"username":"ann","password":"x"}', '{"username":"ann","password":"x"}'],
  ['all headers', { headerNames: ['a', 'b'] }, '{"a":"1","b":"2"}', { a: '1', b: '2' }],
  ['a header too few', { headerNames: ['a', 'b'] }, '{"a":"1"}', '{"a":"1"}'],
  ['no password', { authType: 'basic' }, '{"username":"ann","password":""}', { username: 'ann', password: '' }],
  ['no JSON', { authType: 'basic' }, 'ann:secret', 'ann:secret'],
])('the credential of an API: %s', async (_, config, stored, expected) => {
  const source = addApi('other', config);
  expect(await manager.getApiCredential(source)).toBeNull();
  await manager.save(source, { value: stored });
  expect(await manager.getApiCredential(source)).toEqual(expected);
});
