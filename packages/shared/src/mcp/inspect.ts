import { randomUUID } from 'node:crypto';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import type { McpServerConfig } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { networkReasonOf } from '../auth/index.ts';
import {
  beginningWithoutSecrets,
  createLogger,
  createRedactor,
  endProcessesWith,
  withoutSecrets,
} from '../utils/index.ts';
import { childEnvironment } from './child-environment.ts';
import { describeInvalidProperties, findInvalidToolProperties, type InvalidProperty } from './property-names.ts';

const log = createLogger('mcp');

export type McpValidationResult =
  | { success: true; tools: Tool[]; serverInfo?: { name: string; version: string } }
  | { success: false; errorType: 'failed' | 'needs-auth' | 'local-disabled'; error: string }
  | { success: false; errorType: 'invalid-schema'; error: string; invalidProperties: InvalidProperty[]; tools: Tool[] };

export interface InspectOptions {
  signal?: AbortSignal;
  /** The time limit for the whole check, in milliseconds. */
  timeout?: number;
}

interface Connection {
  transport: Transport;
  /** Returns the end of what the program wrote to its error stream. */
  stderr(): string;
  /** Closes the connection, and ends all processes of the program. */
  end(signal?: AbortSignal): Promise<void>;
}

class Timeout extends Error {}

/**
 * Connects to the server, lists its tools and disconnects. Throws only if the signal is aborted; the result contains
 * every other failure.
 */
export async function validateMcpConnection(
  server: McpServerConfig,
  { signal, timeout = 30_000 }: InspectOptions = {},
): Promise<McpValidationResult> {
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
  const client = new Client({ name: 'zorva-agent', version: '1.0.0' });
  const connection = await prepareConnection(server);
  signal?.throwIfAborted();
  try {
    const tools = await withinLimit(listTools(client, connection.transport), timeout, signal);
    const invalidProperties = findInvalidToolProperties(tools);
    if (invalidProperties.length === 0) return { success: true, tools, serverInfo: client.getServerVersion() };
    const error = describeInvalidProperties(invalidProperties);
    return { success: false, errorType: 'invalid-schema', error, invalidProperties, tools };
  } catch (failure) {
    signal?.throwIfAborted();
    if (server.type !== 'stdio' && [401, 403].includes(Number(codeOf(failure)))) {
      const error = 'Authentication failed. Please re-authenticate with this source.';
      return { success: false, errorType: 'needs-auth', error };
    }
    const redact = redactorOf(server);
    const text =
      server.type === 'stdio'
        ? explainProgram(failure, server.command, redact(connection.stderr()))
        : explainAddress(failure, timeout);
    const error = beginningWithoutSecrets(text, 2000, redact);
    log.debug(`The server's check failed: ${error}`);
    return { success: false, errorType: 'failed', error };
  } finally {
    await connection.end(signal);
  }
}

async function prepareConnection(server: McpServerConfig): Promise<Connection> {
  if (server.type === 'stdio') return prepareProgram(server);
  const Transport =
    server.type === 'sse'
      ? (await import('@modelcontextprotocol/sdk/client/sse.js')).SSEClientTransport
      : (await import('@modelcontextprotocol/sdk/client/streamableHttp.js')).StreamableHTTPClientTransport;
  const transport = new Transport(new URL(server.url), { requestInit: { headers: server.headers } });
  return { transport, stderr: () => '', end: () => transport.close() };
}

async function prepareProgram({ command, args, env, cwd }: McpServerConfig & { type: 'stdio' }): Promise<Connection> {
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js');
  const id = randomUUID();
  const transport = new StdioClientTransport({
    command,
    args,
    cwd,
    env: childEnvironment({ ...env, ZORVA_CHECK_ID: id }),
    stderr: 'pipe',
  });
  let stderr = Buffer.alloc(0);
  transport.stderr?.on('data', (bytes: Buffer) => (stderr = Buffer.concat([stderr, bytes]).subarray(-10_000)));
  return {
    transport,
    stderr: () => stderr.toString(),
    async end(signal) {
      // Gives the server up to 300 ms to end by itself, because it may have to release a lock or a container. Does not
      // wait if the user has pressed Stop.
      await withinLimit(transport.close(), 300, signal).catch(() => {});
      // Ends all processes of the server. The library would end only the process that it has started, which is often a
      // wrapper.
      endProcessesWith(`ZORVA_CHECK_ID=${id}`);
    },
  };
}

async function listTools(client: Client, transport: Transport): Promise<Tool[]> {
  await client.connect(transport);
  if (!client.getServerCapabilities()?.tools) return [];
  const { ListToolsResultSchema } = await import('@modelcontextprotocol/sdk/types.js');
  const tools: Tool[] = [];
  const seen = new Set<string | undefined>();
  for (let cursor: string | undefined; !seen.has(cursor);) {
    seen.add(cursor);
    const page = await client.request({ method: 'tools/list', params: { cursor } }, ListToolsResultSchema);
    tools.push(...page.tools);
    cursor = page.nextCursor || undefined;
  }
  return tools;
}

/** Enforces the time limit. The library has a limit of its own, but ignores it while it waits for an event stream. */
function withinLimit<Value>(work: Promise<Value>, limit: number, signal?: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Timeout()), limit).unref();
    if (signal?.aborted) reject(signal.reason);
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

function explainProgram(failure: unknown, command: string, stderr: string): string {
  if (codeOf(failure) === 'ENOENT') {
    return `Command not found: "${command}". Install the required dependency and try again.`;
  }
  if (codeOf(failure) === 'EACCES') return `Permission denied running "${command}". Check file permissions.`;
  if (failure instanceof Timeout) return 'Server startup timeout. The process may be hanging or waiting for input.';
  // After a crash, the output ends with the stack trace, and the message stands in the lines before it. Removes the
  // trace and keeps the last lines of the rest.
  const lines = stderr.split('\n').filter((line) => line.trim() && !/^\s+at /.test(line));
  return `Process error: ${lines.slice(-12).join('\n').slice(-1500).trim() || reasonOf(failure)}`;
}

function explainAddress(failure: unknown, timeout: number): string {
  if (failure instanceof Timeout) return `Timeout: Server did not respond within ${timeout}ms`;
  const status = Number(codeOf(failure));
  if (status === 404) return 'MCP server endpoint not found. The server may be offline or the URL may be incorrect.';
  // The library appends the text of the answer, which can be a web page.
  if (status >= 300) return `MCP server returned ${status}: ${reasonOf(failure).replace(/:\s*<.*/s, '')}`;
  return reasonOf(failure).includes('fetch failed')
    ? `Server unreachable - check the URL and your network. (${networkReasonOf(failure)})`
    : reasonOf(failure);
}

/** Returns the HTTP status, or the system's error code if a program could not start. */
function codeOf(failure: unknown): unknown {
  return failure instanceof Error && 'code' in failure ? failure.code : undefined;
}

function redactorOf(server: McpServerConfig): (text: string) => string {
  const redact = createRedactor(
    server.type === 'stdio'
      ? Object.values(server.env ?? {}).filter(({ length }) => length >= 8) // Shorter values are words such as "true".
      : Object.values(server.headers ?? {}).map((value) => value.replace(/^Bearer /, '')),
  );
  return (text) => withoutSecrets(redact(text));
}
