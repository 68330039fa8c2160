import { createServer, type RequestListener } from 'node:http';
import { homedir } from 'node:os';
import type { TypedError } from '@zorva-agent/core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addLlmConnection, saveConfig } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { runErrorDiagnostics } from './index.ts';

const requests: { path?: string; key?: unknown }[] = [];
const answers: Record<string, RequestListener> = {
  fine: (_, response) => response.end('{"data":[]}'),
  refusing: (_, response) => response.writeHead(401).end(),
  broken: (_, response) => response.writeHead(503).end(),
  moved: (_, response) => response.writeHead(307, { location: '/fine/v1/models' }).end(),
  silent: () => {},
};
const server = createServer((request, response) => {
  requests.push({ path: request.url, key: request.headers['x-api-key'] });
  answers[request.url?.split('/')[1] ?? '']?.(request, response);
});

let address: string;
beforeAll(async () => {
  for (const name of Object.keys(process.env)) if (/^https?_proxy$/i.test(name)) delete process.env[name];
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const bound = server.address();
  address = `127.0.0.1:${typeof bound === 'object' ? bound?.port : ''}`;
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  await addConnection('default', `http://${address}/default`);
});
afterAll(() => server.closeAllConnections());

async function addConnection(slug: string, baseUrl: string): Promise<void> {
  addLlmConnection({
    slug,
    name: slug,
    providerType: 'anthropic_compat',
    authType: 'api_key_with_endpoint',
    baseUrl,
    createdAt: 1,
  });
  await getCredentialManager().setLlmApiKey(slug, `key of ${slug}`);
}

function diagnose(connectionSlug: string): Promise<TypedError> {
  const error = new Error('Claude Code process terminated by signal SIGKILL');
  return runErrorDiagnostics({ error, stderr: '', cwd: homedir(), apiError: null, connectionSlug });
}

test.each([
  ['fine', { code: 'unknown_error', title: 'エージェントの停止' }],
  ['refusing', { code: 'invalid_credentials', canRetry: false }],
  ['broken', { code: 'service_unavailable' }],
  ['moved', { title: 'エージェントの停止' }],
  ['silent', { code: 'network_error' }],
])('the provider of the connection is %s', async (slug, expected) => {
  await addConnection(slug, `http://${address}/${slug}/`);
  requests.length = 0;
  expect(await diagnose(slug)).toMatchObject(expected);
  expect(requests).toEqual([{ path: `/${slug}/v1/models`, key: `key of ${slug}` }]);
});

test.each([
  [401, 'Authentication Failed'],
  [402, 'Billing Error'],
  [429, 'Rate Limit Exceeded'],
  [503, 'Service Error'],
  [400, 'エージェントの停止'],
])('after a response with status %i, the error is "%s"', async (status, title) => {
  await addConnection('fine', `http://${address}/fine/`);
  const apiError = { status, statusText: '', message: 'Said by the provider', timestamp: Date.now() };
  const run = { error: new Error('Killed'), stderr: '', cwd: homedir(), apiError, connectionSlug: 'fine' };
  expect(await runErrorDiagnostics(run)).toMatchObject({ title });
});

test("a full disk is not reported as the provider's fault", async () => {
  const error = new Error('ENOSPC: no space left on device, write');
  const run = { error, stderr: '', cwd: homedir(), apiError: null, connectionSlug: 'broken' };
  expect(await runErrorDiagnostics(run)).toMatchObject({ title: 'ディスクの容量不足' });
});

test('a password in the address is not shown', async () => {
  await addConnection('secret', `http://ann:pass-word@${address}/fine`);
  expect(JSON.stringify(await diagnose('secret'))).not.toContain('pass-word');
});
