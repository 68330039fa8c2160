import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname } from 'node:os';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';

test('a report is sent without its secrets, and succeeds only if the service accepts it', async () => {
  expect(await (await import('./crash-reports.ts')).reportError('no address')).toBe(false);

  const bodies: string[] = [];
  const server = createServer(async (request, response) => {
    response.writeHead(bodies.push(await text(request)) === 1 ? 200 : 500).end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  vi.stubEnv('TOLVAN_CRASH_REPORT_URL', `http://public@127.0.0.1:${(server.address() as AddressInfo).port}/1`);
  vi.resetModules();
  const { reportError, setCrashReportTags } = await import('./crash-reports.ts');

  setCrashReportTags({ workspaceCount: '2' });
  const context = { tags: { errorCode: 'Bearer sk-ant-secret' }, extra: { request: 'http://me:sk-ant-secret@host/' } };
  expect(await reportError(new Error('Invalid key sk-ant-secret'), context)).toBe(true);
  expect(await reportError('refused')).toBe(false);
  const event = JSON.parse(bodies[0]?.split('\n').at(-1) ?? '');
  expect(event).toMatchObject({
    exception: { values: [{ value: 'Invalid key [REDACTED]' }] },
    tags: { workspaceCount: '2', errorCode: 'Bearer [REDACTED]' },
    extra: { request: 'http://[REDACTED]@host/' },
    user: { id: expect.stringMatching(/^[\da-f]{16}$/) },
  });
  expect(bodies[0]).not.toContain('sk-ant-secret');
  expect(event.server_name).not.toBe(hostname());
});
