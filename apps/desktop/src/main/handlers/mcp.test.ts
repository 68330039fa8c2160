/*
 * Checks how MCP servers are validated and how their tools are requested. The first test calls the
 * handler directly with a handmade page and lets it connect to servers that the test starts. The
 * others go through the bridge with sources whose stored status already decides the reply, so they
 * need no server.
 */
import { addSource, startApi, startReferenceServer } from '@zorva-agent/shared/sources/test-sources';
import { expect, onTestFinished, test } from 'vitest';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { mcpHandlers } from './mcp.ts';
import { startHandlers } from './test-handlers.ts';

test('an address is checked with the token that is given', async () => {
  const guarded = await startApi((_, response) => response.writeHead(401).end());
  onTestFinished(guarded.close);
  const { mcp, close } = await startReferenceServer('http');
  onTestFinished(close);
  const validate = mcpHandlers()[IPC_CHANNELS.ONBOARDING_VALIDATE_MCP];
  const page = { id: 1, isReachable: true, send() {} };
  // Without a token, a server that asks for none must still pass the check.
  expect(await validate(page, 'url' in mcp ? mcp.url : '', undefined)).toMatchObject({
    tools: expect.arrayContaining(['echo']),
  });
  expect(await validate(page, guarded.url, 'k3y')).toMatchObject({ error: expect.stringMatching(/^Authentication/) });
  // `toMatchObject` compares the length of arrays, so this also proves that the guarded server
  // received exactly one request.
  expect(guarded.requests).toMatchObject([{ url: '/mcp', headers: { authorization: 'Bearer k3y' } }]);
});

test('a source that has failed its test says why, without the secrets of its address', async () => {
  const { bridge, workspace } = await startHandlers();
  const url = 'https://notes.example/mcp?key=k3y';
  // The stored error repeats the full address, so the reply shows whether the value of `key` is
  // removed.
  const outcome = { connectionStatus: 'failed', connectionError: `No answer from ${url}` };
  addSource(workspace.rootPath, 'notes', { mcp: { url, authType: 'none' }, ...outcome });
  // `toEqual` ignores properties that are undefined, so the reply's empty `code` does not matter
  // here.
  expect(await bridge.getMcpTools(workspace.id, 'notes')).toEqual({
    success: false,
    error: 'No answer from https://notes.example/mcp?key=',
  });
});

test('a source that needs a sign-in says so by a code', async () => {
  const { bridge, workspace } = await startHandlers();
  const mcp = { url: 'https://notes.example/mcp', authType: 'bearer' } as const;
  addSource(workspace.rootPath, 'notes', { mcp, connectionStatus: 'needs_auth' });
  expect(await bridge.getMcpTools(workspace.id, 'notes')).toMatchObject({ success: false, code: 'needs_auth' });
});
