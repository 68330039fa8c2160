/*
 * Starts real callback servers on ports of this machine and plays the browser with `fetch`, so
 * that each test sees the pages as well as how the result promise settles. Every server that the
 * helpers start goes into one shared list, which is emptied after each test because the tests use
 * the same two ports.
 */
import { createServer, type Server } from 'node:http';
import { networkInterfaces } from 'node:os';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { createCallbackServer, type OAuthCallbackServer } from './callback-server.ts';

/**
 * Each test process uses its own ports, so that simultaneous test runs do not disturb each other. The system assigns
 * only higher ports.
 */
const PORT = 30_000 + 2 * (process.pid % 1000);
/**
 * The range holds just two ports, so a test can use it up with two servers. For process id 4321
 * they are 30642 and 30643.
 */
const address = { path: '/callback', firstPort: PORT, lastPort: PORT + 1, portsTaken: 'No port is free' };
const hasIPv6 = Object.values(networkInterfaces()).some((addresses) => addresses?.some((own) => own.address === '::1'));
const open: (OAuthCallbackServer | Server)[] = [];

afterEach(() => {
  vi.useRealTimers();
  // `splice(0)` empties the list while it returns the servers, so none is closed again after a
  // later test.
  for (const server of open.splice(0)) server.close();
});

async function start(deeplinkUrl?: string): Promise<OAuthCallbackServer> {
  const server = await createCallbackServer({ state: 'right', deeplinkUrl, address });
  open.push(server);
  return server;
}

async function occupy(port: number, host: string): Promise<void> {
  const server = createServer();
  open.push(server);
  await new Promise<void>((resolve) => server.listen(port, host, resolve));
}

async function visit(url: string): Promise<{ status: number; page: string }> {
  const response = await fetch(url);
  expect(response.headers.get('connection')).toBe('close');
  return { status: response.status, page: await response.text() };
}

test('only the callback with the right state ends the wait', async () => {
  const { port, redirectUri, promise } = await start('app://allSessions/session/1');
  expect(redirectUri).toBe(`http://localhost:${port}/callback`);
  expect(await visit(`http://127.0.0.1:${port}/favicon.ico?code=a&state=right`)).toEqual({
    status: 404,
    page: 'Not found',
  });
  // None of these ends the sign-in, not even the error, because it carries no state. In the last
  // query the state appears twice; `Object.fromEntries` keeps the later value, `wrong`.
  for (const query of ['', '?error=access_denied', '?code=stolen&state=wrong', '?code=b&state=right&state=wrong']) {
    const { status, page } = await visit(redirectUri + query);
    expect(status).toBe(400);
    expect(page).toContain('State mismatch');
    expect(page).not.toContain('app://');
  }
  // Uses the IPv6 address where there is one, to show that the servers at both addresses settle
  // the same promise.
  const { status, page } = await visit(
    `http://${hasIPv6 ? '[::1]' : 'localhost'}:${port}/callback?code=a%2Fb+c&state=right`,
  );
  expect(status).toBe(200);
  expect(page).toContain('Authorization successful');
  expect(page).toContain('href="app://allSessions/session/1"');
  expect(await promise).toEqual({ query: { code: 'a/b c', state: 'right' } });
  // The promise runs `stop` as soon as it settles, so the port no longer answers here.
  await expect(fetch(redirectUri)).rejects.toThrow();
});

test('a refusal shows the message of the provider as plain text', async () => {
  const { redirectUri, promise } = await start('app://x');
  const said = `<img src=x onerror="alert('1')"> & no`;
  const { page } = await visit(
    `${redirectUri}?${new URLSearchParams({ error: 'e', error_description: said, state: 'right' })}`,
  );
  expect(page).toContain('Authorization failed: &#60;img src=x onerror=&#34;alert(&#39;1&#39;)&#34;&#62; &#38; no');
  // The deep link was passed in, but a page for a failure leaves it out.
  expect(page).not.toMatch(/<img|<script|app:/);
  expect((await promise).query).toMatchObject({ error: 'e', error_description: said });
});

test('a port is free only if no program uses it at either address of "localhost"', async () => {
  await occupy(PORT, hasIPv6 ? '::1' : '127.0.0.1');
  expect((await start()).port).toBe(PORT + 1);
  await expect(start()).rejects.toThrow('No port is free');
});

describe('a sign-in that nobody finishes', () => {
  test('ends after 10 minutes', async () => {
    // Must come before `start`, which sets the time limit. The network does not depend on the two
    // faked functions here.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { port, promise } = await start();
    vi.advanceTimersByTime(10 * 60_000);
    await expect(promise).rejects.toThrow('OAuth timeout - no callback received');
    expect((await start()).port).toBe(port);
  });

  test('ends when it is closed, even if nobody awaits its result yet', async () => {
    const { port, promise, close } = await start();
    close();
    // Gives Node time to report an unhandled rejection, which would fail the test run.
    await new Promise(setImmediate);
    await expect(promise).rejects.toThrow('OAuth flow cancelled');
    expect((await start()).port).toBe(port);
  });
});
