/*
 * Runs sign-in, refresh, cancellation and discovery from end to end against a local TestProvider,
 * which plays the browser as well as the servers. A test steers it by replacing entries in its
 * answers or fields such as consent. It then checks the recorded requests, the pages and the
 * status lines. The provider, the opener and the status list are renewed before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setConsentQuestion, ZorvaOAuth, setUrlOpener, type OAuthTokens } from './index.ts';
import { TestProvider } from './test-provider.ts';

// Replaces the name lookup, so that the example hosts resolve without a network. Only
// inside.example gets a private address, which makes it the host that discovery has to treat as
// part of a local network.
vi.mock('node:dns/promises', () => ({
  lookup: async (host: string) => [{ address: host === 'inside.example' ? '10.0.0.5' : '203.0.113.1', family: 4 }],
}));

let provider: TestProvider;
let status: string[];

beforeEach(async () => {
  provider = await TestProvider.start();
  setUrlOpener(provider.browse);
  status = [];
});
afterEach(() => {
  vi.restoreAllMocks();
  provider.close();
});

/**
 * Each call makes a new ZorvaOAuth, so a refresh knows nothing of the sign-in before it except
 * what the test passes on.
 */
const client = (mcpUrl = `${provider.url}/mcp`) =>
  new ZorvaOAuth({ mcpUrl }, { onStatus: (line) => status.push(line), onError: () => {} });

/**
 * Compares the path only, so requests to all the origins that the provider stands in for are
 * counted together.
 */
const asked = (path: string) => provider.requests.filter((request) => request.path === path);

test('a person signs in, and the tokens are refreshed', async () => {
  const { tokens, clientId } = await client().authenticate();
  expect(clientId).toBe('client-1');
  expect(tokens).toMatchObject({ accessToken: 'access-2', refreshToken: 'refresh-2', tokenType: 'Bearer' });
  // One hour less ten seconds, which leaves room for the time that the test itself takes.
  expect(tokens.expiresAt).toBeGreaterThan(Date.now() + 3590_000);
  expect(provider.pages.at(-1)).toMatchObject({ status: 200, text: expect.stringContaining('successful') });

  const refresh = (token = '') => client().refreshAccessToken(token, clientId);
  const second = await refresh(tokens.refreshToken);
  expect(second).toMatchObject({ accessToken: 'access-3', refreshToken: 'refresh-3' });
  // This refresh token was used up by the call before. The refused request consumes no number, so
  // the next access token is access-4.
  await expect(refresh(tokens.refreshToken)).rejects.toThrow(
    'Failed to refresh token: 400 - Not valid, or used before',
  );
  // From here on the answer has neither a refresh token nor a type nor a lifetime. The result must
  // therefore keep refresh-3 and fill in Bearer and one hour.
  provider.tokenAnswer = ({ access_token }) => ({ access_token });
  const third: OAuthTokens = await refresh(second.refreshToken);
  expect(third).toMatchObject({ accessToken: 'access-4', refreshToken: 'refresh-3', tokenType: 'Bearer' });
  expect(third.expiresAt).toBeGreaterThan(Date.now() + 3590_000);
});

describe('a sign-in ends with an error', () => {
  test.each([
    ['the person says no', { consent: 'denied' as const }, 'OAuth error: access_denied'],
    ['another server answers', { callbackFields: { iss: 'https://other.example' } }, 'OAuth issuer mismatch'],
    ['the code is missing', { callbackFields: { code: '' } }, 'No authorization code'],
  ])('when %s, and the page says so', async (_, behaviour, message) => {
    Object.assign(provider, behaviour);
    await expect(client().authenticate()).rejects.toThrow(message);
    expect(provider.pages.at(-1)?.text).toContain('Authorization failed: ');
    // All three cases fail while the callback is read, so no code may have been sent to the token
    // endpoint.
    expect(asked('/token')).toEqual([]);
  });

  test('when it is cancelled, at any moment', async () => {
    provider.consent = 'left open';
    const oauth = client();
    // Waits until the newest status line shows that the flow has reached the wanted step, and
    // cancels there. The same object is used each time, so this also checks that a new sign-in is
    // not affected by the cancelled one before it.
    const cancelAt = async (line: string) => {
      const flow = oauth.authenticate();
      await expect.poll(() => status.at(-1), { interval: 1 }).toContain(line);
      oauth.cancel();
      await expect(flow).rejects.toThrow('OAuth flow cancelled');
    };
    await cancelAt('Waiting for you to authorize');
    expect(asked('/authorize')).toHaveLength(1);
    // The order matters because the hanging answers stay in place. If /mcp hung first, the second
    // flow would stop in discovery and never reach the registration.
    for (const path of ['/register', '/mcp']) {
      provider.answers.set(path, () => new Promise(() => {}));
      await cancelAt(path === '/mcp' ? 'Trying RFC 9728' : 'Registering client');
    }
    // Still the one request from the first flow, since the other two were cancelled before the
    // browser was opened.
    expect(asked('/authorize')).toHaveLength(1);
  });

  test('when the token endpoint fails, and the message omits the secrets that the endpoint repeats', async () => {
    provider.answers.set('/token', ({ fields }) => ({
      status: 500,
      body: `No luck with ${fields.code} and ${fields.code_verifier}`,
    }));
    const failure = await client().authenticate().catch(String);
    expect(failure).toBe('Error: Failed to exchange code for tokens: 500 - No luck with … and …');
  });

  test('when the token endpoint hangs', async () => {
    provider.answers.set('/token', () => new Promise(() => {}));
    // Shortens the time limits only after the address was opened, so that discovery and
    // registration keep their full time. A limit of 30,000 ms would become 30 ms. The original
    // function is bound before the spy replaces it, because the spy would otherwise call itself.
    setUrlOpener(async (url) => {
      await provider.browse(url);
      const timeout = AbortSignal.timeout.bind(AbortSignal);
      vi.spyOn(AbortSignal, 'timeout').mockImplementation((limit) => timeout(limit / 1000));
    });
    await expect(client().authenticate()).rejects.toThrow('Failed to exchange code for tokens: Request timeout');
  });
});

test('a page left over from an earlier sign-in does not disturb the running one', async () => {
  setUrlOpener(async (url) => {
    // Takes the callback address out of the authorization address and visits it with a foreign
    // state first. The callback server must answer that page with an error and go on waiting for
    // the right one.
    const old = new URL(new URL(url).searchParams.get('redirect_uri') ?? '');
    old.search = '?code=old&state=old';
    await provider.browse(old.href);
    await provider.browse(url);
  });
  // Two sign-ins at once need two callback servers on different ports. Each gets its own tokens,
  // and each shows one mismatch page.
  const flows = await Promise.all([client().authenticate(), client().authenticate()]);
  expect(new Set(flows.map(({ tokens }) => tokens.accessToken)).size).toBe(2);
  expect(provider.pages.filter((page) => page.text.includes('State mismatch'))).toHaveLength(2);
});

test('a consent page opens only after the user has seen which other host gets the token', async () => {
  provider.standInFor('https://mcp.example', 'https://bank.example');
  provider.answers.set('/.well-known/oauth-protected-resource', () => ({ status: 404 }));
  // The person would see the page of bank.example, while the code and the tokens pass through
  // mcp.example. This difference is what the question has to show.
  provider.answers.set('/.well-known/oauth-authorization-server', () => ({
    body: {
      issuer: 'https://mcp.example',
      authorization_endpoint: 'https://bank.example/authorize',
      token_endpoint: 'https://mcp.example/token',
    },
  }));
  // Declines the first time and agrees the second time, so the same metadata leads first to an
  // error without a page and then to a sign-in.
  const answer = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  setConsentQuestion(answer);
  await expect(client('https://mcp.example/mcp').authenticate()).rejects.toThrow('中止');
  expect(answer).toHaveBeenCalledWith({ consent: 'bank.example', token: 'mcp.example' });
  expect(provider.pages).toEqual([]);
  await client('https://mcp.example/mcp').authenticate();
  expect(provider.pages).not.toEqual([]);
});

describe('discovery', () => {
  const WELL_KNOWN = '/.well-known/oauth-authorization-server';
  const RESOURCE = '/.well-known/oauth-protected-resource';

  // Runs after the outer hook, which has created the provider by then.
  beforeEach(() => provider.standInFor('https://mcp.example', 'https://login.example', 'https://inside.example'));

  /** The authorization servers that received a request for their endpoints. */
  const askedServers = () =>
    provider.requests.filter(({ path }) => path.includes(WELL_KNOWN)).map(({ origin, path }) => origin + path);

  // The value is inserted as it is, so each test chooses its own quotation marks. Both single and
  // double ones occur below.
  const hint = (value: string) => ({
    status: 401,
    headers: { 'WWW-Authenticate': `Bearer resource_metadata=${value}` },
  });

  test('uses the authorization server that the MCP server names', async () => {
    // The answer to HEAD carries no hint, so discovery has to ask again with another method to
    // find it.
    provider.answers.set('/mcp', ({ method }) =>
      method === 'HEAD' ? { status: 405 } : hint(`'https://login.example${RESOURCE}'`),
    );
    provider.answers.set(RESOURCE, () => ({
      body: { resource: 'x', authorization_servers: ['https://login.example/tenant/'] },
    }));
    // The path of the issuer goes after the well-known part, without its final slash: the issuer
    // ending in /tenant/ is looked up under /tenant.
    provider.answers.set(`${WELL_KNOWN}/tenant`, ({ origin }) => ({
      body: { authorization_endpoint: `${origin}/auth`, token_endpoint: `${origin}/token` },
    }));
    const { clientId } = await client('https://mcp.example/mcp?key=secret').authenticate();
    // The metadata names no registration endpoint, so the default client id is used.
    expect(clientId).toBe('zorva-agent');
    expect(asked('/token')).toMatchObject([{ origin: 'https://login.example' }]);
    expect(status.join()).not.toContain('secret');
  });

  test.each([
    'http://login.example',
    'https://localhost.',
    'https://10.1.2.3',
    'https://[::ffff:7f00:1]',
    'https://[fd00::1]',
    'https://[fe80::1]',
    'https://inside.example',
  ])('does not go to %s, and asks the host of the MCP server instead', async (origin) => {
    // The same origin is offered in three ways: in the hint, in the resource document and as a
    // redirect. Each time discovery must fall back to mcp.example, which gives three lookups there
    // and three lines with "Unsafe".
    provider.answers.set('/mcp', () => hint(`"${origin}${RESOURCE}"`));
    expect(await client('https://mcp.example/mcp').checkAuthRequired()).toBe(true);
    provider.answers.set('/mcp', () => hint(`"https://login.example${RESOURCE}"`));
    provider.answers.set(RESOURCE, () => ({ body: { resource: 'x', authorization_servers: [origin] } }));
    expect(await client('https://mcp.example/mcp').checkAuthRequired()).toBe(true);
    provider.answers.set(RESOURCE, () => ({ status: 302, headers: { Location: origin } }));
    expect(await client('https://mcp.example/mcp').checkAuthRequired()).toBe(true);
    expect(askedServers()).toEqual(Array(3).fill(`https://mcp.example${WELL_KNOWN}`));
    expect(status.filter((line) => line.includes('Unsafe'))).toHaveLength(3);
  });

  test.each([
    ['of another issuer', 'https://login.example'],
    ['of a part of another issuer', 'https://mcp.example/tenant'],
  ])('refuses metadata %s, because the MCP server could get the tokens of that sign-in', async (_, issuer) => {
    provider.answers.set('/mcp', () => ({}));
    const honest = { issuer, authorization_endpoint: 'https://login.example/authorize' };
    // Both addresses where metadata is looked up get the foreign issuer, so that neither can serve
    // as a way out.
    for (const path of [WELL_KNOWN, `${WELL_KNOWN}/mcp`]) {
      provider.answers.set(path, () => ({ body: { ...honest, token_endpoint: 'https://mcp.example/token' } }));
    }
    await expect(client('https://mcp.example/mcp').authenticate()).rejects.toThrow(`the issuer is ${issuer}`);
    expect(provider.pages).toEqual([]);
  });

  test.each([
    ['https://mcp.example/', 'https://mcp.example/'],
    ['https://login.example/mcp', 'https://mcp.example/mcp'],
  ])('requests tokens only for the server itself, even if it names the resource %s', async (named, resource) => {
    provider.answers.set(RESOURCE, () => ({
      body: { resource: named, authorization_servers: ['https://login.example'] },
    }));
    const { tokens, clientId, issuer } = await client('https://mcp.example/mcp?key=secret').authenticate();
    await client('https://mcp.example/mcp').refreshAccessToken(tokens.refreshToken ?? '', clientId, issuer);
    // One authorization, one exchange and one refresh make three values. A resource on the
    // server's own origin is accepted as named, while a foreign one is replaced by the server's
    // address without its query.
    const sent = [...asked('/authorize'), ...asked('/token')].map(({ fields }) => fields.resource);
    expect(sent).toEqual([resource, resource, resource]);
  });

  // The private address is allowed here because the MCP server itself has one. The same hint from
  // mcp.example is refused above.
  test('lets a server in the local network name another server in that network', async () => {
    provider.answers.set('/mcp', () => hint(`"https://inside.example${RESOURCE}"`));
    await client('https://inside.example/mcp').checkAuthRequired();
    expect(askedServers()).toEqual([`https://inside.example${WELL_KNOWN}`]);
  });

  test.each([
    ['a document without a token endpoint', { token_endpoint: undefined }],
    ['a document with an unencrypted endpoint', { token_endpoint: 'http://login.example/token' }],
    ['a document with an endpoint on this machine', { registration_endpoint: 'http://localhost/register' }],
  ])('ignores %s, and asks at the next address', async (_, change) => {
    provider.answers.set('/mcp', () => ({}));
    const good = {
      authorization_endpoint: 'https://login.example/auth',
      token_endpoint: 'https://login.example/token',
    };
    // The change is spread last, so it overrides the good endpoint of the same name. The second
    // address serves the unchanged document.
    provider.answers.set(WELL_KNOWN, () => ({ body: { ...good, ...change } }));
    provider.answers.set(`${WELL_KNOWN}/mcp`, () => ({ body: good }));
    await client('https://mcp.example/mcp').authenticate();
    expect(askedServers()).toEqual([`https://mcp.example${WELL_KNOWN}`, `https://mcp.example${WELL_KNOWN}/mcp`]);
  });

  test.each([
    ['a redirect to an inner address', { status: 302, headers: { Location: 'https://10.0.0.1/' } }, 'Unsafe redirect'],
    [
      'a token endpoint without encryption',
      { body: { authorization_endpoint: 'https://login.example/auth', token_endpoint: 'http://login.example/token' } },
      'endpoints must use HTTPS',
    ],
  ])('%s ends the sign-in with the reason', async (_, answer, reason) => {
    provider.answers.set(WELL_KNOWN, () => answer);
    await expect(client('https://mcp.example/mcp').authenticate()).rejects.toThrow(reason);
  });

  // The server redirects to itself, and the metadata is 2 ** 21 = 2,097,152 characters that are
  // not JSON. Discovery must still come to an end, with false from the check and an error from the
  // sign-in.
  test('finds nothing at a server without metadata', async () => {
    provider.answers.set('/mcp', () => ({ status: 302, headers: { Location: '/mcp' } }));
    provider.answers.set(WELL_KNOWN, () => ({ body: 'x'.repeat(2 ** 21) }));
    expect(await client('https://mcp.example/mcp').checkAuthRequired()).toBe(false);
    await expect(client('https://mcp.example/mcp').authenticate()).rejects.toThrow(
      'No OAuth metadata found for https://mcp.example/mcp',
    );
  });
});
