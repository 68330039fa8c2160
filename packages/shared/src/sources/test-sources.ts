import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { ApiSourceConfig, LoadedSource, LocalSourceConfig, McpSourceConfig } from '@zorva-agent/core';
import { loadSource } from './storage.ts';

// For tests and benchmarks: creates sources, and starts servers for them.

export type SourceFields = ({ api: ApiSourceConfig } | { mcp: McpSourceConfig } | { local: LocalSourceConfig }) &
  Record<string, unknown>;

interface SeenRequest {
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}

export const temporaryWorkspace = () => mkdtempSync(join(homedir(), 'workspace-'));

export function sourceConfig(slug: string, fields: SourceFields): object {
  const type = ['api', 'mcp', 'local'].find((block) => block in fields);
  return { id: slug, slug, name: slug.toUpperCase(), enabled: true, provider: 'custom', type, ...fields };
}

export function addSource(root: string, slug: string, fields: SourceFields, guide?: string): LoadedSource {
  const folder = join(root, 'sources', slug);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'config.json'), JSON.stringify(sourceConfig(slug, fields)));
  if (guide) writeFileSync(join(folder, 'guide.md'), guide);
  const source = loadSource(root, slug);
  if (!source) throw new Error(`The source ${slug} cannot be loaded`);
  return source;
}

export async function startApi(answer: (request: SeenRequest, response: ServerResponse) => unknown) {
  const requests: SeenRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const { method = '', url = '', headers } = incoming;
    const request = { method, url, headers, body: await text(incoming) };
    requests.push(request);
    answer(request, response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  return { url: `http://127.0.0.1:${port}`, port, requests, close: () => server.close().closeAllConnections() };
}

/**
 * A module that the server loads first. It sends the test the port on which the server really listens, because the
 * server does not print it. The test cannot choose a port beforehand, because another program could take it.
 */
const TELL_PORT = `data:text/javascript,${encodeURIComponent(`
  import { Server } from 'node:net';
  const { listen } = Server.prototype;
  Server.prototype.listen = function (...args) {
    return listen.apply(this, args).once('listening', () => process.send(this.address().port));
  };`)}`;

/** Starts the reference server of the protocol, which has 13 tools. */
export async function startReferenceServer(transport: 'stdio' | 'sse' | 'http') {
  const script = createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/dist/index.js');
  if (transport === 'stdio') {
    const mcp: McpSourceConfig = { transport, command: process.execPath, args: [script, 'stdio'] };
    return { mcp, close() {} };
  }
  // The server's environment is empty, because the server listens on every network interface and shows its environment
  // to everybody.
  const args = ['--import', TELL_PORT, script, transport === 'sse' ? 'sse' : 'streamableHttp'];
  const child = spawn(process.execPath, args, { env: { PORT: '0' }, stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
  const port = await new Promise((resolve, reject) => {
    child.once('message', resolve);
    child.once('exit', () => reject(new Error('The reference server has ended')));
  });
  const url = `http://127.0.0.1:${String(port)}`;
  const mcp: McpSourceConfig = { transport, url: transport === 'sse' ? `${url}/sse` : url, authType: 'none' };
  return { mcp, close: () => void child.kill('SIGKILL') };
}
