/*
 * Tests which tool server a single source, `notes`, gets from `buildServersFromSources` as its
 * address, its token and its earlier answers change. Each test has a new workspace folder and a
 * newly started `TestProvider`. `addSource` writes the configuration to the folder and `reload`
 * reads it back, which shows the sign-in state that the tested code has saved. The OAuth tests
 * call `signIn` first and then `beginTurn`, which renews tokens before it builds the servers.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LoadedSource, McpSourceConfig } from '@zorva-agent/core';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getSourceCredentialManager, refreshOAuthTokensIfNeeded, setUrlOpener } from '../auth/index.ts';
import { TestProvider, type ProviderAnswer } from '../auth/test-provider.ts';
import { ensureSourcesDir, loadSource, saveSourceConfig } from '../sources/index.ts';
import { buildServersFromSources, noteSilentServer } from './index.ts';

const credentials = getSourceCredentialManager();
let provider: TestProvider;
let workspace: string;

beforeEach(async () => {
  // Fakes the date alone. The clock stands still until `vi.setSystemTime` moves it, while real
  // timers keep requests, child processes and `expect.poll` running.
  vi.useFakeTimers({ toFake: ['Date'] });
  provider = await TestProvider.start();
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
  ensureSourcesDir(workspace);
});
afterEach(() => {
  provider.close();
  vi.useRealTimers();
});

/**
 * Uses the same slug each time, so a second call replaces the configuration of the first.
 * `isAuthenticated` is true even if no token was stored.
 */
function addSource(mcp: McpSourceConfig): LoadedSource {
  const kind = { type: 'mcp', provider: 'custom', enabled: true, isAuthenticated: true } as const;
  saveSourceConfig(workspace, { id: 'notes', slug: 'notes', name: 'Notes', ...kind, mcp });
  return reload();
}

function reload(): LoadedSource {
  const source = loadSource(workspace, 'notes');
  if (!source) throw new Error('The source is gone');
  return source;
}

// `toEqual` ignores undefined fields, so the program's missing `env` needs no entry. In the query
// case, the path `/mcp/` becomes `/mcp` and gets no second ending. The `sse` in the host name does
// not matter, because the type depends on the path.
test.each<[string, McpSourceConfig, unknown]>([
  [
    'a program',
    { transport: 'stdio', command: 'notes', args: ['-v'] },
    { type: 'stdio', command: 'notes', args: ['-v'], cwd: expect.stringContaining('sources') },
  ],
  [
    'an address without its end',
    { url: 'https://a.example/', authType: 'none' },
    { type: 'http', url: 'https://a.example/mcp' },
  ],
  [
    'one with a query',
    { url: 'https://sse.example/mcp/?a=1', authType: 'none' },
    { type: 'http', url: 'https://sse.example/mcp?a=1' },
  ],
  [
    'an event stream',
    { url: 'https://a.example/v1/sse', authType: 'none' },
    { type: 'sse', url: 'https://a.example/v1/sse' },
  ],
])('%s', async (_, mcp, server) => {
  const { mcpServers } = await buildServersFromSources([addSource(mcp)]);
  expect(mcpServers).toEqual({ notes: server });
});

test('a source that has lost its token has no tools, and asks for a new sign-in', async () => {
  const { mcpServers } = await buildServersFromSources([addSource({ url: 'https://a.example', authType: 'bearer' })]);
  expect(mcpServers).toEqual({});
  expect(reload().config).toMatchObject({ isAuthenticated: false, connectionStatus: 'needs_auth' });
});

test('an API asks for a new sign-in if its token has expired, but keeps its tool if the token can be renewed', async () => {
  const api = { baseUrl: 'https://a.example', authType: 'bearer' } as const;
  const kind = { type: 'api', provider: 'google', enabled: true, isAuthenticated: true } as const;
  saveSourceConfig(workspace, { id: 'notes', slug: 'notes', name: 'Notes', ...kind, api });
  // Expired by one millisecond. The first save adds a refresh token, so the API keeps its tool.
  // The second save has none, and the source is marked.
  const ended = { value: 'old', expiresAt: Date.now() - 1 };
  await credentials.save(reload(), { ...ended, refreshToken: 'refresh' });
  expect(Object.keys((await buildServersFromSources([reload()])).apiServers)).toEqual(['notes']);
  expect(reload().config.connectionStatus).toBeUndefined();
  await credentials.save(reload(), ended);
  expect((await buildServersFromSources([reload()])).apiServers).toEqual({});
  expect(reload().config).toMatchObject({ isAuthenticated: false, connectionStatus: 'needs_auth' });
});

test('a token is sent only to the server that it was stored for, even if the address in the file has changed', async () => {
  const source = addSource({ url: 'https://notes.example/mcp', authType: 'bearer' });
  await credentials.save(source, { value: 'secret' });
  const tokenFor = async (url: string) => {
    const { notes } = (await buildServersFromSources([addSource({ url, authType: 'bearer' })])).mcpServers;
    return notes?.type === 'http' ? notes.headers?.Authorization : undefined;
  };
  expect(await tokenFor('https://other.example/mcp')).toBeUndefined();
  expect(await tokenFor('http://notes.example/mcp')).toBeUndefined();
  // Host and scheme have to match, but the path may differ. Being last, this line also shows that
  // the two refusals did not delete the token.
  expect(await tokenFor('https://notes.example/v2/mcp')).toBe('Bearer secret');
});

/** Returns the token that the source's server receives at the beginning of a turn. */
async function beginTurn(): Promise<string | undefined> {
  // Comes first, because `buildServersFromSources` gives no server to a source whose token has
  // expired.
  await refreshOAuthTokensIfNeeded([reload()]);
  const { notes } = (await buildServersFromSources([reload()])).mcpServers;
  return notes?.type === 'http' ? notes.headers?.Authorization : undefined;
}

async function signIn(): Promise<void> {
  setUrlOpener(provider.browse);
  const source = addSource({ url: `${provider.url}/mcp`, authType: 'oauth' });
  expect(await credentials.authenticate(source)).toMatchObject({ success: true });
  // Later tests count on from this token: the next renewal gives `access-3`. In this turn the
  // server also accepts the token, which the next test relies on.
  expect(await beginTurn()).toBe('Bearer access-2');
}

test('a message does not wait for the check of a token if the server has just accepted it', async () => {
  await signIn();
  const checks = () => provider.requests.filter(({ fields }) => fields.method === 'ping').length;
  const before = checks();
  await beginTurn();
  expect(checks()).toBe(before);
  vi.setSystemTime(Date.now() + 60_000);
  // Two turns at the same moment share one check, so the count rises by one and not by two.
  await Promise.all([beginTurn(), beginTurn()]);
  expect(checks()).toBe(before + 1);
});

describe('a token that the server refuses before its time', () => {
  beforeEach(async () => {
    await signIn();
    provider.revokeAccess();
    vi.setSystemTime(Date.now() + 60_000); // the token was accepted a moment ago
  });

  test('is renewed before a turn', async () => {
    expect(await beginTurn()).toBe('Bearer access-3');
    expect(reload().config.connectionStatus).toBe('connected');
  });

  test('stays if the provider cannot be reached now', async () => {
    provider.answers.set('/token', () => ({ status: 503 }));
    // This turn goes without the server, but the source is not marked, since a 503 does not mean
    // that the sign-in has ended.
    expect(await beginTurn()).toBeUndefined();
    expect(reload().config.connectionStatus).toBe('connected');
    provider.answers.clear();
    vi.setSystemTime(Date.now() + 60_000);
    expect(await beginTurn()).toBe('Bearer access-3');
  });

  // Either the renewal itself is refused, or it succeeds and the server answers 401 to the new
  // token as well. The answers are set after `signIn`, which needs the normal ones.
  test.each<[string, string, () => ProviderAnswer]>([
    ['it cannot be renewed', '/token', () => ({ status: 400, body: { error: 'invalid_grant' } })],
    ['the server refuses the new one too', '/mcp', () => ({ status: 401 })],
  ])('makes the source ask for a sign-in if %s', async (_, path, answer) => {
    provider.answers.set(path, answer);
    expect(await beginTurn()).toBeUndefined();
    expect(reload().config).toMatchObject({ isAuthenticated: false, connectionStatus: 'needs_auth' });
  });
});

describe('an expired token', () => {
  beforeEach(async () => {
    await signIn();
    vi.setSystemTime(Date.now() + 3_700_000);
  });

  test('is renewed before a turn', async () => {
    expect(await beginTurn()).toBe('Bearer access-3');
  });

  test('is renewed later if the provider cannot be reached, and the user stays signed in', async () => {
    provider.answers.set('/token', () => ({ status: 503 }));
    expect(await beginTurn()).toBeUndefined();
    provider.answers.clear();
    // The provider works again, but the clock has not moved since the failed attempt, and the
    // renewal is not repeated so soon. One minute later it is.
    expect(await beginTurn()).toBeUndefined();
    vi.setSystemTime(Date.now() + 60_000);
    expect(await beginTurn()).toBe('Bearer access-3');
  });

  test('is dropped when the provider refuses to renew it', async () => {
    provider.answers.set('/token', () => ({ status: 400, body: { error: 'invalid_grant' } }));
    expect(await beginTurn()).toBeUndefined();
    expect(reload().config.connectionStatus).toBe('needs_auth');
  });
});

describe('a server that has not answered is left out', () => {
  // A small MCP server for `node -e`, which answers each request line. Messages without an `id`
  // are notifications and get no answer.
  const answering = `require('readline').createInterface(process.stdin).on('line', (line) => {
    const { id, params } = JSON.parse(line);
    const result = { protocolVersion: params?.protocolVersion, capabilities: {}, serverInfo: { name: 's', version: '1' } };
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
  })`;
  // For Node the mark is a comment in the script, but it changes `args` and so the key under which
  // a silent server is remembered.
  const mcp = (mark: string): McpSourceConfig => ({
    transport: 'stdio',
    command: process.execPath,
    args: ['-e', `${answering} // ${mark}`],
  });
  const isThere = async (source: LoadedSource) => 'notes' in (await buildServersFromSources([source])).mcpServers;

  async function addSilentSource(mark: string): Promise<LoadedSource> {
    const source = addSource(mcp(mark));
    const { notes } = (await buildServersFromSources([source])).mcpServers;
    // The program would answer, so it is marked by hand. This takes the server object that was
    // built, because the key is the JSON of the whole object, including `cwd`.
    if (notes) noteSilentServer(notes);
    expect(await isThere(source)).toBe(false);
    return source;
  }

  test('until its configuration is changed', async () => {
    await addSilentSource('a');
    expect(await isThere(addSource(mcp('b')))).toBe(true);
  });

  test('until a connection test succeeds', async () => {
    const { config } = await addSilentSource('c');
    // Equals the time of the mark, since the clock stands still, and an equal time is late enough.
    // So the status decides: `failed` leaves the mark, `connected` removes it.
    const tested = { ...config, lastTestedAt: Date.now() };
    saveSourceConfig(workspace, { ...tested, connectionStatus: 'failed' });
    expect(await isThere(reload())).toBe(false);
    saveSourceConfig(workspace, { ...tested, connectionStatus: 'connected' });
    expect(await isThere(reload())).toBe(true);
  });

  test('for some minutes, and then until it answers', async () => {
    const source = await addSilentSource('d');
    // More than the five minutes of `RETRY_MS`, so the next call starts a check in the background
    // but still leaves the server out.
    vi.setSystemTime(Date.now() + 6 * 60_000);
    expect(await isThere(source), 'nobody waits for the answer').toBe(false);
    // Polling starts no second check, because the first one has set the mark's time to now. The
    // server returns once the program has answered and the mark is deleted.
    await expect.poll(() => isThere(source)).toBe(true);
  });
});
