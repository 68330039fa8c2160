import { mkdtempSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import * as z from 'zod';

const messageSchema = z.object({ id: z.number().optional(), method: z.string() });

/** A strict server: on each connection, it refuses every request before `initialize`. It never answers a ping. */
async function startServer() {
  let stream: ServerResponse | undefined;
  let isIntroduced = false;
  const server = createServer(async (request, response) => {
    if (request.method === 'GET') {
      expect(request.headers.authorization).toBe('Bearer token');
      stream = response.writeHead(200, { 'content-type': 'text/event-stream' });
      isIntroduced = false;
      return void stream.write('event: endpoint\ndata: /messages\n\n');
    }
    const { id, method } = messageSchema.parse(await json(request));
    response.writeHead(202).end();
    if (method === 'initialize') isIntroduced = true;
    if (id === undefined || method === 'ping') return;
    const result = {
      protocolVersion: '2024-11-05',
      capabilities: { tools: {} },
      serverInfo: { name: 's', version: '1' },
    };
    const answer = isIntroduced
      ? { result: { ...result, tools: [] } }
      : { error: { code: -32600, message: 'Too early' } };
    stream?.write(`data: ${JSON.stringify({ jsonrpc: '2.0', id, ...answer })}\n\n`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/sse`, cut: () => stream?.destroy() };
}

test('when the connection to the server breaks, open requests fail at once, and the next one works again', async () => {
  const { url, cut } = await startServer();
  const program = join(mkdtempSync(join(tmpdir(), 'relay-')), 'relay.mjs');
  const entry = fileURLToPath(new URL('sse-relay.ts', import.meta.url));
  await build({ entryPoints: [entry], outfile: program, bundle: true, platform: 'node', format: 'esm' });
  const env = { ZORVA_SSE_SERVER: JSON.stringify({ url, headers: { authorization: 'Bearer token' } }) };
  const client = new Client({ name: 'c', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [program], env }));
  for (let time = 1; time <= 2; time++) {
    const waiting = client.ping();
    expect(await client.listTools()).toMatchObject({ tools: [] });
    cut();
    await expect(waiting).rejects.toThrow('The connection to the server was lost');
  }
  expect(await client.listTools()).toMatchObject({ tools: [] });
});
