/*
 * Runs a real `PageServer` on a loopback port, with a temporary folder as its content, and checks
 * which requests and links it accepts. `own` holds headers that pass, and each refused row changes
 * one thing, so a refusal has a single cause. Pages are requested with plain HTTP, links through
 * `openLink`, which turns both success and refusal into a text to compare.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { PageServer } from './page-server.ts';

const host = 'app.localhost';
const origin = `http://${host}`;
const folder = mkdtempSync(join(tmpdir(), 'page-server-'));
/**
 * Sends a message as soon as it is linked, so that `openLink` has something to resolve with.
 */
const page = { connect: (link: { send(text: string): void }) => link.send('connected') };
const findPage = (ticket: string) => (ticket === 'ticket' ? page : undefined);
const server = new PageServer({ origin, pageOrigin: origin, pagesDir: join(folder, 'pages'), name: 'App' }, findPage);
/** The headers of a request from the application's own browser. */
const own = { host, cookie: `other=1; ${server.cookie.name}=${server.cookie.value}` };
let port: number;

beforeAll(async () => {
  mkdirSync(join(folder, 'pages'));
  writeFileSync(join(folder, 'pages', 'index.html'), 'page');
  // Lies beside `pages` and really exists, so without the server's path check the request for it
  // would give 200, not 404.
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  port = await server.start();
});
afterAll(() => {
  server.dispose();
  rmSync(folder, { recursive: true });
});

// In `/..%2fsecret.txt` the encoded slash keeps the URL parser from resolving the `..`. It becomes
// a path outside `pages` only when the server decodes it. `/%` makes that decoding throw, which
// also ends as 404.
test.each([
  ['a page', '/index.html?a=b', {}, 200],
  ['a file that is not there', '/other.html', {}, 404],
  ['a file outside the pages', '/..%2fsecret.txt', {}, 404],
  ['an address that cannot be read', '/%', {}, 404],
  ['a request without the cookie', '/index.html', { cookie: '' }, 403],
  ['another name that leads to this machine', '/index.html', { host: 'example.org' }, 403],
])('%s', async (_, path, headers, status) => {
  const answered = new Promise((resolve, reject) => {
    get({ port, path, headers: { ...own, ...headers } }, (response) => {
      response.resume();
      resolve(response.statusCode);
    }).on('error', reject);
  });
  expect(await answered).toBe(status);
});

const refused = 'Unexpected server response: 403';

test.each([
  ['a page with its ticket', {}, 'ticket', 'connected'],
  ['a page without a ticket', {}, undefined, refused],
  ['a page with a wrong ticket', {}, 'other', refused],
  ['another site', { origin: 'http://example.org' }, 'ticket', refused],
  ['a sandboxed frame', { origin: 'null' }, 'ticket', refused],
  ['another program', { cookie: '' }, 'ticket', refused],
])('a link for %s', async (_, headers, ticket, answer) => {
  expect(await openLink(port, { ...own, origin, ...headers }, ticket)).toBe(answer);
});

test('a link for a page from a development server, which is sent no cookie', async () => {
  const pageOrigin = 'http://localhost:5173';
  const development = new PageServer({ origin, pageOrigin, pagesDir: folder, name: 'App' }, findPage);
  const developmentPort = await development.start();
  expect(await openLink(developmentPort, { host, origin: pageOrigin }, 'ticket')).toBe('connected');
  expect(await openLink(developmentPort, { host, origin: pageOrigin }, 'other')).toBe(refused);
  development.dispose();
});

test('a caller that hangs up does no harm', async () => {
  // These requests have no cookie, so the server writes a refusal to a socket that is being reset.
  // Whether the two collide depends on timing, hence the repetition. The link afterwards shows
  // that the server still runs.
  for (let caller = 0; caller < 20; caller++) {
    const socket = connect(port, '127.0.0.1');
    await once(socket, 'connect');
    socket.write(`GET /~link HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`);
    setImmediate(() => socket.resetAndDestroy());
  }
  expect(await openLink(port, { ...own, origin }, 'ticket')).toBe('connected');
});

/** Returns the first message of the server, or the error if it refuses the connection. */
function openLink(port: number, headers: Record<string, string>, ticket?: string): Promise<string> {
  return new Promise((resolve) => {
    // The server reads the ticket from the second place and answers with `shell`, so the order
    // matters.
    const protocols = ticket === undefined ? ['shell'] : ['shell', ticket];
    const socket = new WebSocket(`ws://127.0.0.1:${port}/~link`, protocols, { headers });
    socket.on('error', (error) => resolve(error.message));
    socket.on('message', (text) => {
      resolve(String(text));
      socket.terminate();
    });
  });
}
