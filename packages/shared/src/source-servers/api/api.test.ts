/*
 * Tests the API tool from end to end: a local HTTP server plays the API, and the tool is called as
 * an agent would call it. `connect` starts the server with a handler, creates a workspace with one
 * source and a stored credential, and returns `call` together with the server's recorded requests.
 * Tests then compare three things: the text that the agent gets, the requests that arrived, and
 * the files in the session's folder. Some tests write the source's configuration again after
 * `connect`, and rely on the existing tool to notice the change at its next call.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import type { ApiSourceConfig } from '@zorva-agent/core';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getSourceCredentialManager } from '../../auth/index.ts';
import { oauthSettings } from '../../auth/oauth-settings.ts';
import { callTool } from '../../mcp/index.ts';
import { loadSourceConfig } from '../../sources/index.ts';
import { addSource, startApi, temporaryWorkspace } from '../../sources/test-sources.ts';
import { saveBinaryResponse } from './downloads.ts';
import { createApiTool } from './index.ts';

// Restores the clock even if the timeout test fails halfway. Otherwise the tests after it would
// run with a `setTimeout` that never fires by itself.
afterEach(() => void vi.useRealTimers());

/**
 * The slash, plus sign, quote, space and equals sign are written differently in JSON, in a URL and
 * in a form. A search for the plain key alone would miss those spellings.
 */
const KEY = "k3y/with+odd'signs =";
/**
 * The zero bytes make this content that a conversion to text and back could damage or cut.
 */
const PDF = Buffer.from('%PDF-1.7\n\0\0\0 and so on');

/**
 * `fields` comes after the defaults, so a test can replace the address or the way to sign in. The
 * server is closed when the test ends, whether it passes or not.
 */
async function connect(answer: Parameters<typeof startApi>[0], fields: Partial<ApiSourceConfig> = {}, value = KEY) {
  const server = await startApi(answer);
  onTestFinished(server.close);
  const root = temporaryWorkspace();
  const sessionPath = join(root, 'session');
  mkdirSync(sessionPath);
  const api = { baseUrl: `${server.url}/v2/`, authType: 'none', ...fields } as const;
  const source = addSource(root, 'shop', { api, isAuthenticated: true });
  // Saved even for sources without authentication, where the value has no use, so that all tests
  // share one setup.
  await getSourceCredentialManager().save(source, { value });
  const tools = [createApiTool(source)];
  // The tool is created once, but `call` can be used many times. `input` comes last and can
  // replace the method and the path, which is otherwise "items" and arrives as "/v2/items".
  const call = (input: object = {}, signal?: AbortSignal) =>
    callTool({ tools, context: { sessionPath } }, 'api_shop', { method: 'GET', path: 'items', ...input }, signal);
  return { ...server, root, api, sessionPath, call };
}

/**
 * A basic credential is stored as JSON with both parts. An API that takes its key as the user name
 * has an empty password.
 */
const basic = (username: string, password: string) => JSON.stringify({ username, password });

// Each row gives the source's fields, the stored value and the part of the request that must
// arrive. Header names are expected in lower case, because Node converts the names of incoming
// headers. In the query, the key's space must become "%20" and its plus sign "%2B", since a bare
// "+" in a query is usually read as a space.
test.each<[string, Partial<ApiSourceConfig>, string, object]>([
  ['a token', { authType: 'bearer' }, KEY, { headers: { authorization: `Bearer ${KEY}` } }],
  ['a token without a scheme', { authType: 'bearer', authScheme: '' }, KEY, { headers: { authorization: KEY } }],
  ['a header', { authType: 'header' }, KEY, { headers: { 'x-api-key': KEY } }],
  [
    'two headers',
    { authType: 'header', headerNames: ['A', 'B'] },
    JSON.stringify({ A: KEY, B: 'k3y-two' }),
    { headers: { a: KEY, b: 'k3y-two' } },
  ],
  ['a query', { authType: 'query' }, KEY, { url: '/v2/items?api_key=k3y%2Fwith%2Bodd%27signs%20%3D' }],
  [
    'a password',
    { authType: 'basic' },
    basic('ann', KEY),
    { headers: { authorization: `Basic ${btoa(`ann:${KEY}`)}` } },
  ],
  [
    'a key as the name',
    { authType: 'basic' },
    basic(KEY, ''),
    { headers: { authorization: `Basic ${btoa(`${KEY}:`)}` } },
  ],
])('%s is sent, and removed from an answer that repeats it', async (_, fields, value, sent) => {
  const shop = await connect(
    (request, response) => {
      // Encodes the URL a second time. A key in the query is already encoded there, so its "%2F"
      // comes back as "%252F".
      const link = new URLSearchParams({ next: request.url });
      // Gives the name and password in plain text if the request has a basic header. For other
      // requests the pattern finds nothing, and `atob('')` is an empty string.
      const decoded = atob(/^Basic (.*)/.exec(request.headers.authorization ?? '')?.[1] ?? '');
      // JSON allows "/" to be written as "\/", and some servers do so. The answer thus repeats the
      // key in several spellings at once.
      response.end(`${JSON.stringify(request).replaceAll('/', '\\/')} ${link} ${decoded}`);
    },
    fields,
    value,
  );
  const { text } = await shop.call();
  expect(shop.requests).toMatchObject([sent]);
  expect(text).toContain('[REDACTED]');
  // All keys here begin with "k3y", so no piece with that beginning may be left. The second part
  // of the pattern makes sure that the Base64 form, which does not contain "k3y", is gone as well.
  expect(text).not.toMatch(/k3y|Basic \w/);
});

// A header value cannot contain a line break or a character above U+00FF, such as these full-width
// letters.
test.each(['k3y-one\nk3y-two', 'k3y-ｏｎｅ'])(
  'a key that cannot be a header is named as the cause: %j',
  async (key) => {
    const shop = await connect(() => {}, { authType: 'header' }, key);
    // The lookahead refuses the key anywhere in the rest of the message. It also refuses digits,
    // because an error about an invalid header can give the position or the code of a character in
    // the key.
    const text = expect.stringMatching(/^Request failed: The stored credential (?![^]*(k3y|\d))/);
    expect(await shop.call()).toEqual({ isError: true, text });
  },
);

test('parameters are the query of a GET and the body of a POST, and no path leads to another host', async () => {
  const shop = await connect((_, response) => response.end(), { defaultHeaders: { 'content-type': 'text/x' } });
  const params = { q: 'a b', tags: ['x'], none: null };
  // "#" must become "%23", or the rest of the path would be lost as a fragment. The path's own
  // query is kept and the parameters follow it. The list is sent as JSON, and the null value is
  // left out of the query, though it stays in the JSON body of the POST.
  await shop.call({ path: '/tags/#1?a=1', params });
  // Resolved as a relative URL, a path with two slashes at its start would name a new host. It has
  // to be appended to the base address instead.
  await shop.call({ path: '//evil.example/', method: 'POST', params });
  expect(shop.requests).toMatchObject([
    { url: '/v2/tags/%231?a=1&q=a+b&tags=%5B%22x%22%5D', body: '', headers: { 'content-type': 'text/x' } },
    { url: '/v2//evil.example/', body: JSON.stringify(params) },
  ]);
});

test.each(['header', 'query'] as const)(
  'a key in the %s is not sent to another host after a redirect',
  async (authType) => {
    const other = await startApi((_, response) => response.end('elsewhere'));
    onTestFinished(other.close);
    const shop = await connect(
      ({ url }, response) => {
        // The first redirect stays on the same server, from "/v2" to "/v3", and the second leads
        // to the other one. With the key in the query, both locations repeat it, so leaving out
        // the headers alone would not be enough.
        const location = url.startsWith('/v2') ? url.replace('v2', 'v3') : other.url + url;
        // 307 keeps the method and the body, while 302 turns a POST into a GET without a body. The
        // two expectations below show both.
        response.writeHead(url.startsWith('/v2') ? 307 : 302, { location }).end();
      },
      { authType, defaultHeaders: { 'x-tenant': 'k3y' } },
    );
    expect(await shop.call({ method: 'POST', params: { a: 1 } })).toEqual({ text: 'elsewhere' });
    // On the same host the request stays complete, with the source's default header.
    expect(shop.requests[1]).toMatchObject({ method: 'POST', body: '{"a":1}', headers: { 'x-tenant': 'k3y' } });
    expect(other.requests).toMatchObject([{ method: 'GET', url: '/v3/items', body: '' }]);
    // Searches the whole recorded request, so it covers the URL and the headers, including
    // "x-tenant", whose value is also "k3y".
    expect(JSON.stringify(other.requests)).not.toContain('k3y');
  },
);

test('a changed address and a sign-out take effect at the next call', async () => {
  const shop = await connect((_, response) => response.end(), { authType: 'bearer' });
  const refusal = { isError: true, text: expect.stringContaining('Authentication required for SHOP.') };
  // The port is the same, but the host is now called "localhost" and the path is gone. The
  // credential was saved for the earlier address and must not be sent to this one, although the
  // source still counts as signed in.
  addSource(shop.root, 'shop', {
    api: { ...shop.api, baseUrl: `http://localhost:${shop.port}` },
    isAuthenticated: true,
  });
  expect(await shop.call()).toEqual(refusal);
  // The first address is back, so this refusal comes from the sign-out alone.
  addSource(shop.root, 'shop', { api: shop.api, isAuthenticated: false });
  expect(await shop.call()).toEqual(refusal);
  expect(shop.requests).toEqual([]);
});

test('text after a "#" in the address cannot change the server that is called', async () => {
  const other = await startApi((_, response) => response.end());
  onTestFinished(other.close);
  const shop = await connect((_, response) => response.end(), { authType: 'bearer' });
  // If the "#" were lost or encoded, the part before "@" would be read as a user name and
  // password, and the call would go to the other server.
  const api = { ...shop.api, baseUrl: `${shop.url}#@127.0.0.1:${other.port}` };
  addSource(shop.root, 'shop', { api, isAuthenticated: true });
  await shop.call();
  expect([shop.requests.length, other.requests]).toEqual([1, []]);
});

test('an unreachable provider does not require a new sign-in, but a token that cannot be renewed does', async () => {
  const shop = await connect((_, response) => response.writeHead(503).end(), { authType: 'bearer' });
  // `oauthSettings` is a shared object, and these values stay set after the test. The later test
  // with a Google source sets them again for its own server.
  Object.assign(oauthSettings, {
    GOOGLE_TOKEN_URL: `${shop.url}/token`,
    GOOGLE_OAUTH_CLIENT_ID: 'c',
    GOOGLE_API_HOSTS: ['127.0.0.1'],
  });
  const source = addSource(shop.root, 'shop', { api: shop.api, provider: 'google', isAuthenticated: true });
  const status = () => loadSourceConfig(shop.root, 'shop')?.connectionStatus;
  // The expiry time lies far in the past, so the token has to be renewed before the API can be
  // called.
  const ended = { value: 'old', expiresAt: 1, clientId: 'c', clientSecret: 's' };
  await getSourceCredentialManager().save(source, { ...ended, refreshToken: 'refresh' });
  expect(await shop.call()).toEqual({ isError: true, text: expect.stringContaining('still signed in') });
  // The one request is the failed renewal, so the API itself was not called with the old token. A
  // status of 503 says nothing about the sign-in, which is why the connection status stays unset.
  expect([shop.requests.length, status()]).toEqual([1, undefined]);
  // Saved without a refresh token, so a renewal is impossible and the user has to sign in again.
  await getSourceCredentialManager().save(source, ended);
  expect(await shop.call()).toEqual({ isError: true, text: expect.stringContaining('Authentication required') });
  expect(status()).toBe('needs_auth');
});

test.each([
  ['is renewed, and the request is sent again', 200, 'connected', { text: 'Done' }],
  [
    'requires a new sign-in if it cannot be renewed',
    400,
    'needs_auth',
    { text: /^Authentication required/, isError: true },
  ],
])('a token that the API refuses before its time %s', async (_, tokenStatus, connectionStatus, answer) => {
  const shop = await connect(
    ({ url, headers }, response) => {
      // The same body serves both rows. The status decides whether it counts as new tokens or as
      // an error.
      const tokens = { access_token: 'new', expires_in: 3600, error: 'invalid_grant' };
      if (url === '/token') response.writeHead(tokenStatus).end(JSON.stringify(tokens));
      else if (headers.authorization === 'Bearer new') response.end('Done');
      else response.writeHead(401).end('Unknown token');
    },
    { authType: 'bearer' },
  );
  Object.assign(oauthSettings, {
    GOOGLE_TOKEN_URL: `${shop.url}/token`,
    GOOGLE_OAUTH_CLIENT_ID: 'c',
    GOOGLE_API_HOSTS: ['127.0.0.1'],
  });
  const fields = { api: shop.api, provider: 'google', isAuthenticated: true, connectionStatus: 'connected' };
  const source = addSource(shop.root, 'shop', fields);
  // The token is valid for another hour by its own date, so only the 401 from the API can cause
  // the renewal.
  const stored = { value: 'old', expiresAt: Date.now() + 3_600_000, clientId: 'c', clientSecret: 's' };
  await getSourceCredentialManager().save(source, { ...stored, refreshToken: 'refresh' });
  const { text, isError } = await shop.call({ method: 'POST', params: { a: 1 } });
  // The expected text is a string in one row and a pattern in the other, and `stringMatching`
  // accepts both. `isError` is undefined unless the row sets it.
  expect({ text, isError }).toEqual({ isError: undefined, ...answer, text: expect.stringMatching(answer.text) });
  expect(loadSourceConfig(shop.root, 'shop')?.connectionStatus).toBe(connectionStatus);
});

describe('files', () => {
  // A name is cut to its last path segment, spaces become "_", and leading dots and invisible
  // characters are dropped. `filename*` wins over `filename`, and without a usable name the path
  // or the time supplies one. In the last row, 83 characters of 3 bytes plus ".pdf" make 253
  // bytes; one more would make 256, above the usual limit of 255 for a file name.
  test.each([
    ['filename="100%.pdf"', 'a', /^100%\.pdf$/],
    ["filename*=UTF-8''na%C3%AFve%00.txt", 'a', /^naïve_\.txt$/],
    ['filename="../../Q1 report.pdf"', 'a', /^Q1_report\.pdf$/],
    ['filename=".git"', 'a', /^git$/],
    [`filename*=UTF-8''%E2%80%8C._.git`, '/.git', /^git$/],
    [`attachment; filename="Ann's; report.pdf"; size=3`, 'a', /^Ann's;_report\.pdf$/],
    ['attachment; filename="a \\"b\\".pdf"', 'a', /^a_b_\.pdf$/],
    [`attachment; filename=plain.pdf; filename*=UTF-8''%E8%AB%8B%E6%B1%82.pdf`, 'a', /^請求\.pdf$/],
    [`attachment; filename*=Shift_JIS''%90%BF%8B%81.pdf; filename="?.pdf"`, 'a', /^請求\.pdf$/],
    [`attachment; filename="${Buffer.from('請求 50%.pdf').toString('latin1')}"`, 'a', /^請求_50%\.pdf$/],
    ['attachment; filename=%E8%AB%8B.pdf', 'a', /^請\.pdf$/],
    ['filename=""', '/x/named.pdf?v=1.2', /^named\.pdf$/],
    ['filename=".."', 'a', /^download_[\dT-]{19}\.pdf$/],
    [`filename*=UTF-8''${encodeURIComponent('請'.repeat(150))}.pdf`, 'a', /^請{83}\.pdf$/],
  ])('the name by %s', async (disposition, path, name) => {
    // Sends the content with `write` and not with `end`. With `end`, Node would know the length of the content, and
    // would then encode the `Content-Disposition` header in another way.
    const shop = await connect((_, response) => {
      response.setHeader('content-disposition', disposition).write(PDF);
      response.end();
    });
    const record = JSON.parse((await shop.call({ path })).text);
    expect(record).toMatchObject({ type: 'file_download', filename: expect.stringMatching(name), size: PDF.length });
    expect(readFileSync(join(shop.sessionPath, 'downloads', record.filename))).toEqual(PDF);
  });

  test('the key is removed from a text that is saved as a file, and all other bytes are kept', async () => {
    // The bytes 0x93 and 0xFA are not valid UTF-8 here, so decoding the text and encoding it again
    // would change them. The text is about 477 kB long, so a key can lie across two chunks. The
    // last key has nothing after it, which tests the end of the stream.
    const lines = (key: string) =>
      Buffer.from(`{"name":"\x93\xfa","next":"/items?k=${key}"}\n`.repeat(9000) + key, 'latin1');
    const shop = await connect(
      (_, response) => response.setHeader('content-type', 'application/x-ndjson').end(lines(KEY)),
      { authType: 'query' },
    );
    expect(readFileSync(JSON.parse((await shop.call()).text).path).equals(lines('[REDACTED]'))).toBe(true);
  });

  // The charset may follow a space or not, and may have quotes. An unknown one is read as UTF-8.
  test.each([
    ['text/csv; charset=Shift_JIS', Buffer.from([0x90, 0xbf, 0x8b, 0x81])],
    ['application/json;charset="EUC-JP"', Buffer.from([0xc0, 0xc1, 0xb5, 0xe1])],
    ['text/plain; charset=of-tomorrow', Buffer.from('請求')],
  ])('a text of the type %s is read in its encoding', async (type, bytes) => {
    const shop = await connect((_, response) => response.setHeader('content-type', type).end(bytes));
    expect(await shop.call()).toEqual({ text: '請求' });
  });

  test('a very long path takes no time', async () => {
    const head = Buffer.from('x');
    const start = performance.now();
    // Without a disposition, the name has to come from this path. Work that grows with the square
    // of the length would take about 40 billion steps. The function is called directly, because
    // Node's HTTP server refuses a request line of this size.
    const path = 'a'.repeat(200_000);
    await saveBinaryResponse(temporaryWorkspace(), { disposition: '', path, mimeType: null, head, content: [head] });
    expect(performance.now() - start).toBeLessThan(2000);
  });

  test('no file is saved behind a link that came with the session', async () => {
    const shop = await connect((_, response) => response.setHeader('content-type', 'application/pdf').end('%PDF'));
    const startedAtLogin = temporaryWorkspace();
    // The link is in place before the first download. Following it would put a file chosen by the
    // API into a folder outside the session.
    symlinkSync(startedAtLogin, join(shop.sessionPath, 'downloads'));
    expect((await shop.call({ path: 'x.desktop' })).text).toMatch(/^Failed to save file/);
    expect(readdirSync(startedAtLogin)).toEqual([]);
  });

  test('simultaneous calls get separate files', async () => {
    const shop = await connect((_, response) => response.setHeader('content-type', 'application/pdf').end('%PDF'));
    await Promise.all([1, 2].map(() => shop.call({ path: 'x.pdf' })));
    // Either call may get the plain name, so the list is sorted. "-" sorts before ".", which puts
    // "x-1.pdf" first.
    expect(readdirSync(join(shop.sessionPath, 'downloads')).sort()).toEqual(['x-1.pdf', 'x.pdf']);
  });

  // The data counts as a file if it is Base64 for URLs and decodes to exactly `size` bytes. Bytes
  // of 251 encode to "-_v7", but to "+/v7" in ordinary Base64, so the first two rows differ in
  // their alphabet. The second also gives 1600 for 1500 bytes. In the third, `size` is the text's
  // own length, 8 × 21 = 168, but the text has spaces.
  test.each([
    [Buffer.alloc(1500, 251).toString('base64url'), 1500, true],
    [Buffer.alloc(1500, 251).toString('base64'), 1600, false],
    ['Some ordinary words. '.repeat(8), 168, false],
  ])('only a mail attachment is decoded (%#)', async (data, size, isFile) => {
    const body = JSON.stringify({ data, size });
    const shop = await connect((_, response) => response.setHeader('content-type', 'application/json').end(body));
    expect(JSON.parse((await shop.call()).text)).toMatchObject(isFile ? { mimeType: null, size } : { data });
  });

  test('an error response is not a download, and a long one is saved like any long text', async () => {
    const shop = await connect(
      (_, response) => response.writeHead(404, { 'content-type': 'application/pdf' }).end(`${KEY} gone `.repeat(9000)),
      { authType: 'bearer' },
    );
    const { text, isError } = await shop.call();
    expect([isError, text.length < 3000]).toEqual([true, true]);
    // The pattern needs `[^]` because the message has several lines. The saved file's path is the
    // rest of the line after "saved to:".
    const file = /^API Error 404: [^]*saved to: (.*)/.exec(text)?.[1] ?? '';
    expect(readFileSync(file, 'utf8')).toBe('[REDACTED] gone '.repeat(9000));
    // There is no "downloads" folder, although the content type is that of a PDF.
    expect(readdirSync(shop.sessionPath)).toEqual(['long_responses']);
  });

  // The limit is 500 × 1024 × 1024 = 524288000 bytes, and the second row announces one more. The
  // first row announces no length, so the excess shows only while the content arrives.
  test.each([{}, { 'content-length': '524288001' }])(
    'a file that is too large is refused, and no part of it is kept: %o',
    async (headers) => {
      const megabyte = Buffer.alloc(1024 * 1024);
      const shop = await connect((_, response) =>
        Readable.from(Array.from({ length: 600 }, () => megabyte)).pipe(response.writeHead(200, headers)),
      );
      expect((await shop.call()).text).toMatch(/^Response too large: 500.\d MB exceeds 500.0 MB limit/);
      // The empty "downloads" folder may remain, since it can be created before the size is known.
      expect(readdirSync(shop.sessionPath, { recursive: true }).filter((name) => name !== 'downloads')).toEqual([]);
    },
  );

  test('Stop ends a download, and leaves no part of it', async () => {
    // The response is never ended, so the download is still running when it is stopped.
    const shop = await connect((_, response) => response.write(Buffer.alloc(100_000)));
    const stop = new AbortController();
    const answer = shop.call({}, stop.signal);
    const files = () => readdirSync(join(shop.sessionPath, 'downloads'));
    // Waits for the partial file, because stopping earlier would not test that it is removed.
    // Until the folder exists, `files` throws, and `poll` tries again.
    await expect.poll(() => files()).toHaveLength(1);
    stop.abort();
    expect(await answer).toMatchObject({ isError: true });
    expect(files()).toEqual([]);
  });
});

test('an API that does not answer and one that cannot be reached have different errors', async () => {
  // Replaces `setTimeout` alone, so that the network and the other timers work as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  // Moves the clock when the request has arrived, and never answers. The limit of 30 seconds thus
  // passes at once.
  const shop = await connect(() => vi.advanceTimersByTime(30_000));
  expect((await shop.call()).text).toContain('Request timed out after 30 seconds');
  vi.useRealTimers();
  shop.close();
  // A closed server can show up as a refused, reset or closed connection, depending on whether an
  // old connection is used again.
  expect((await shop.call()).text).toMatch(/^Request failed: .*(ECONNRE|closed)/);
});

test('a guide that is too long is cut, and ends with its path', () => {
  const api = { baseUrl: 'https://shop.example', authType: 'none' } as const;
  // The guide has 500 × 11 = 5500 characters, far more than the 2048 of the whole description. The
  // fixed text about binary files and the path at the end must survive the cut, so the guide is
  // what gets shortened.
  const source = addSource(temporaryWorkspace(), 'shop', { api }, 'GET /items\n'.repeat(500));
  const { description } = createApiTool(source);
  expect(description).toHaveLength(2048);
  expect(description).toMatch(/Binary Files[^]*GET \/items[^]*shop\/guide\.md for full documentation]$/);
});
