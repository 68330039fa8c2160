/*
 * Checks sharing over real HTTP, with a local server in the role of the viewer. The server records
 * each request and replies with the current `answer`, which a test may replace before it calls a
 * sharing function. The tests then compare three things: the requests that arrived, the share
 * fields of the session and the events for the windows. The server must be listening before the
 * sharing module is loaded, because its port is part of the address that the module reads.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { StoredMessage } from '@zorva-agent/core';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedSession } from '../session/managed-session.ts';
import { conversation, loadStored, TestWorkspace } from '../session/test-session.ts';

// A stand-in for the session viewer. It records its requests, and answers as the test says.
const requests: { call: string; body: string }[] = [];
let answer: { status: number; body: string };
const viewer = createServer(async (request, response) => {
  requests.push({ call: `${request.method} ${request.url}`, body: await text(request) });
  response.writeHead(answer.status).end(answer.body);
});
// Port 0 lets the system choose a free port, which is read from the server below.
await new Promise<void>((resolve) => void viewer.listen(0, '127.0.0.1', resolve));
afterAll(() => viewer.close());

/** Loads the module again, because it reads the viewer's address when it is loaded. */
async function loadSharing(viewerUrl: string) {
  vi.stubEnv('TOLVAN_VIEWER_URL', viewerUrl);
  // Without this, the import would return the module from the cache, with the address it read
  // earlier.
  vi.resetModules();
  return import('./sharing.ts');
}
const { port } = viewer.address() as AddressInfo;
const { shareToViewer, updateShare, revokeShare } = await loadSharing(`http://127.0.0.1:${port}`);

/**
 * The slash in the id shows whether the id is encoded in request paths, where it must appear as
 * `a%2Fb`.
 */
const copy = { id: 'a/b', url: 'https://viewer.test/s/ab' };
/**
 * These two events enclose each operation. An operation that fails sends nothing else.
 */
const working = [
  { type: 'async_operation', isOngoing: true, sessionId: 'one' },
  { type: 'async_operation', isOngoing: false, sessionId: 'one' },
];
/**
 * Holds the home folder in plain text and inside a quoted argument. The second path only resembles
 * it: with the home `/home/user` it is `/mnt/home/nobody`, which must stay as it is.
 */
const toolCall = (home: string): StoredMessage => ({
  id: 'message-3',
  type: 'tool',
  content: `${home}/shop/cart.js and /mnt${homedir().replace(/\w+$/, 'nobody')}`,
  toolInput: { command: `ls "${home}"` },
});

let workspace: TestWorkspace;
let session: ManagedSession;

beforeEach(async () => {
  // Emptied in place, because the server's handler keeps using the same array.
  requests.length = 0;
  answer = { status: 200, body: JSON.stringify(copy) };
  workspace = new TestWorkspace();
  session = await workspace.addSession('one', {
    lastMessageAt: 2,
    workingDirectory: join(homedir(), 'shop'),
    llmConnection: 'mine',
    messages: [...conversation, toolCall(homedir())],
  });
});

test('a conversation is shared, its copy is updated, and the share is revoked', async () => {
  const { events } = workspace;
  expect(await shareToViewer(session)).toEqual({ success: true, url: copy.url });
  expect(loadStored(session)).toMatchObject({ sharedId: copy.id, sharedUrl: copy.url, messages: { length: 3 } });
  expect(await updateShare(session)).toEqual({ success: true, url: copy.url });
  expect(await revokeShare(session)).toEqual({ success: true });
  expect(loadStored(session)).not.toHaveProperty('sharedId');
  expect(session.sharedUrl).toBeUndefined();

  expect(requests.map(({ call }) => call)).toEqual(['POST /s/api', 'PUT /s/api/a%2Fb', 'DELETE /s/api/a%2Fb']);
  const uploaded = {
    id: 'one',
    createdAt: 1,
    lastMessageAt: 2,
    workingDirectory: '~/shop',
    llmConnection: 'mine',
    messages: [...conversation, toolCall('~')],
  };
  // The first two requests carry the conversation. With the home folder written as `~`, both must
  // match the same expected copy.
  expect(requests.slice(0, 2).map(({ body }) => JSON.parse(body))).toMatchObject([uploaded, uploaded]);
  // Searches the raw bodies too, since `toMatchObject` would overlook the folder in a field that
  // is not listed above.
  expect(requests.map(({ body }) => body).join()).not.toContain(homedir());
  const [begin, end] = working;
  const shared = { type: 'session_shared', sharedUrl: copy.url, sessionId: 'one' };
  const unshared = { type: 'session_unshared', sessionId: 'one' };
  // An update sends no event of its own, so its pair stands empty between the share and the
  // revocation.
  expect(events).toEqual([begin, shared, end, begin, end, begin, unshared, end]);
});

test('the copy holds no key, wherever the conversation has one', async () => {
  // Both secrets contain `k3y`, so one search of the body at the end covers them.
  const key = `ghp_${'k3y'.repeat(12)}`;
  vi.stubEnv('AWS_SECRET_ACCESS_KEY', 'k3y/of+no-known/form');
  // Places the key in plain text, in a nested header, as a property name, in a command's output
  // and in a list. The session's name holds it as well.
  const message: StoredMessage = {
    id: 'message-4',
    type: 'tool',
    content: `GITHUB_TOKEN=${key}`,
    toolInput: { headers: [{ Authorization: `Bearer ${key}` }], [key]: true },
    toolResult: `HOME=/\nGITHUB_TOKEN=${key}\nAWS_SECRET_ACCESS_KEY=k3y/of+no-known/form\n`,
    errorDetails: [key],
  };
  const leaking = await workspace.addSession('two', { name: `Try ${key}`, messages: [message] });
  expect(await shareToViewer(leaking)).toMatchObject({ success: true });
  // The variable's name survives and only its value is replaced, so the shared text stays
  // readable.
  expect(requests[0]?.body).toContain('GITHUB_TOKEN=[REDACTED]');
  expect(requests[0]?.body).not.toContain('k3y');
});

// Each row gives the function, the status and body of the answer, and the expected error. Status
// 200 is not enough: a link that is not a web address, or a body that is not JSON, also counts as
// a failed upload.
test.each([
  [shareToViewer, 413, '', 'Session file is too large to share'],
  [shareToViewer, 500, '', 'Failed to upload session'],
  [shareToViewer, 200, '{"id":"1","url":"javascript:alert(1)"}', 'Failed to upload session'],
  [shareToViewer, 200, '<!doctype html>', 'Failed to upload session'],
  [updateShare, 500, '', 'Failed to update shared session'],
  [revokeShare, 404, '', 'Failed to revoke share'],
])('%o, answered with %i %s, changes nothing', async (share, status, body, error) => {
  // An existing share gives the update and the revocation something to act on, and shows that a
  // failed upload does not overwrite it.
  Object.assign(session, { sharedId: 'old', sharedUrl: 'https://viewer.test/old' });
  answer = { status, body };
  expect(await share(session)).toEqual({ success: false, error });
  expect(session).toMatchObject({ sharedId: 'old', sharedUrl: 'https://viewer.test/old' });
  expect(workspace.events).toEqual(working);
});

test('the copy of a session that was deleted during its upload is removed from the viewer', async () => {
  const sharing = shareToViewer(session);
  // The upload has begun but is not awaited, so the session disappears before the answer is
  // handled. The copy's id is known only from that answer, hence the DELETE after the POST.
  workspace.registry.remove(session.id);
  expect(await sharing).toEqual({ success: false, error: 'Session not found' });
  expect(requests.map(({ call }) => call)).toEqual(['POST /s/api', 'DELETE /s/api/a%2Fb']);
});

test('a second request during the upload creates no second copy', async () => {
  // Both calls get the same result from one request. A call made after they have finished uploads
  // again, which brings the count to two.
  const results = await Promise.all([shareToViewer(session), shareToViewer(session)]);
  expect(results).toEqual([1, 2].map(() => ({ success: true, url: copy.url })));
  expect(requests).toHaveLength(1);
  await shareToViewer(session);
  expect(requests).toHaveLength(2);
});

test('no request is sent for a session that is not shared, or without a viewer address', async () => {
  // The spy counts calls of `fetch`, so the last check covers the three refused operations
  // together.
  const fetched = vi.spyOn(globalThis, 'fetch');
  expect(await updateShare(session)).toEqual({ success: false, error: 'Session not shared' });
  expect(await revokeShare(session)).toEqual({ success: false, error: 'Session not shared' });
  const withoutViewer = await loadSharing('');
  expect(await withoutViewer.shareToViewer(session)).toMatchObject({
    success: false,
    error: expect.stringContaining('共有先が設定されていない'),
  });
  expect(fetched).not.toHaveBeenCalled();
});
