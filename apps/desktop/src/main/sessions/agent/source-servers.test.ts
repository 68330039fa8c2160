/*
 * Runs the real agent against two local servers: the fake model provider, which asks for a tool,
 * and a small MCP server, which offers it. The test saves a source with its token in the workspace
 * but does not enable it in the session. The model's first call therefore meets a source that is
 * not connected, which must get it enabled for the second message.
 */
import { createServer } from 'node:http';
import { json } from 'node:stream/consumers';
import { getSourceCredentialManager } from '@zorva-agent/shared/auth';
import { ensureSourcesDir, loadSource, saveSourceConfig } from '@zorva-agent/shared/sources';
import { afterAll, expect, test } from 'vitest';
import * as z from 'zod';
import { AgentWorkspace, prepareConfig, startModel } from './test-agents.ts';

prepareConfig();
const workspace = new AgentWorkspace();
const provider = await startModel('model');

const call = z.object({ id: z.number().optional(), method: z.string(), params: z.looseObject({}).optional() });

/** An MCP server with one tool. It requires a token. */
const server = createServer(async (request, response) => {
  if (request.url !== '/mcp' || request.method !== 'POST') return response.writeHead(405).end();
  if (request.headers.authorization !== 'Bearer token-of-notes') return response.writeHead(403).end();
  const { id, method, params } = call.parse(await json(request));
  // A JSON-RPC message without an id is a notification. It gets no result, only the status 202.
  if (id === undefined) return response.writeHead(202).end();
  // The answer to "initialize" repeats the client's own params, so the protocol version is the one
  // that the client has asked for.
  const results: Record<string, unknown> = {
    initialize: { ...params, capabilities: { tools: {} }, serverInfo: { name: 'notes', version: '1' } },
    'tools/list': { tools: [{ name: 'read', inputSchema: { type: 'object' } }] },
    'tools/call': { content: [{ type: 'text', text: 'Buy milk' }] },
  };
  response.writeHead(200, { 'Content-Type': 'application/json' });
  return response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] }));
});
// Port 0 lets the system choose a free port. The port is known only once the server listens, and
// addSource reads it.
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

afterAll(async () => {
  workspace.dispose();
  server.close().closeAllConnections();
  await provider.close();
});

async function addSource(rootPath: string, slug: string): Promise<void> {
  const address = server.address();
  const port = typeof address === 'object' ? address?.port : undefined;
  const mcp = { url: `http://127.0.0.1:${port}/`, authType: 'bearer' as const };
  const kind = { type: 'mcp', provider: 'custom', enabled: true, isAuthenticated: true } as const;
  ensureSourcesDir(rootPath);
  saveSourceConfig(rootPath, { id: slug, name: slug, slug, ...kind, mcp });
  const source = loadSource(rootPath, slug);
  // The token follows the slug, so the server above accepts only a source with the slug "notes".
  if (source) await getSourceCredentialManager().save(source, { value: `token-of-${slug}` });
}

test('a source whose tool the model calls is enabled, and works when the message is sent again', async () => {
  const session = await workspace.addSession('reading', { llmConnection: 'model', permissionMode: 'allow-all' });
  await addSource(session.workspace.rootPath, 'notes');
  provider.use({ when: 'read', reply: [{ tool: { name: 'mcp__notes__read' } }, { text: 'Done' }] });

  await workspace.send(session, 'read my notes');
  // The array must match in length too, so exactly one change is reported.
  expect(workspace.events).toMatchObject([{ type: 'sources_changed', enabledSourceSlugs: ['notes'] }]);
  await workspace.send(session, 'read my notes');
  expect(provider.requests.at(-1)?.turn?.toolResults).toEqual(['Buy milk']);
});
