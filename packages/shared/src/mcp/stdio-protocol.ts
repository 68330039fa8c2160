import { reasonOf } from '@zorva-agent/core/utils';
import { readLines } from '../utils/read-lines.ts';
import { toJson } from '../utils/to-json.ts';

// The part of MCP that a tool server needs. The official library is not used, because it takes longer to load than Node
// takes to start, and the first message of a session would have to wait.

export interface ToolService {
  list(): unknown;
  call(name: string, input: unknown, signal: AbortSignal): Promise<object>;
}

/** The supported versions of the protocol, newest first. For tools that return text, all of them are the same. */
const PROTOCOL_VERSIONS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];

const METHOD_NOT_FOUND = -32601;
const INTERNAL_ERROR = -32603;

type Fields = Record<string, unknown>;

/** Starts the server. Returns a function that stops it and all running calls. */
export function serveOnStdio(serverInfo: { name: string; version: string }, tools: ToolService): () => void {
  const running = new Map<unknown, AbortController>();

  async function answer(method: string, params: Fields, signal: AbortSignal): Promise<object> {
    switch (method) {
      case 'initialize': {
        const protocolVersion = PROTOCOL_VERSIONS.find((known) => known === params.protocolVersion);
        const capabilities = { tools: {} };
        return { result: { protocolVersion: protocolVersion ?? PROTOCOL_VERSIONS[0], capabilities, serverInfo } };
      }
      case 'ping':
        return { result: {} };
      case 'tools/list':
        return { result: { tools: await tools.list() } };
      case 'tools/call':
        return { result: await tools.call(String(params.name), params.arguments, signal) };
      default:
        return { error: { code: METHOD_NOT_FOUND, message: 'Method not found' } };
    }
  }

  async function hear(line: string): Promise<void> {
    const { id, method, params: given } = parseMessage(line);
    const params: Fields = Object(given);
    if (method === 'notifications/cancelled') running.get(params.requestId)?.abort();
    if (id === undefined || typeof method !== 'string') return;
    const request = new AbortController();
    running.set(id, request);
    const outcome = await answer(method, params, request.signal).catch((error: unknown) => ({
      error: { code: INTERNAL_ERROR, message: reasonOf(error) },
    }));
    running.delete(id);
    if (!request.signal.aborted) process.stdout.write(`${toJson({ jsonrpc: '2.0', id, ...outcome })}\n`);
  }

  readLines(process.stdin, (line) => void hear(line));
  return () => {
    process.stdin.pause();
    for (const request of running.values()) request.abort();
  };
}

function parseMessage(line: string): Fields {
  try {
    return Object(JSON.parse(line));
  } catch {
    return {}; // The line is not JSON. A message without an id gets no answer.
  }
}
