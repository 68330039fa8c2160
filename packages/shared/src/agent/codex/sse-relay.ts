import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import type { JSONRPCMessage, RequestId } from '@modelcontextprotocol/sdk/types.js';
import * as z from 'zod';

// Codex cannot talk to MCP servers of the older type "sse". For each of these servers, it starts this program, which
// passes the messages on in both directions. When the connection to the server breaks, the next message opens a new one.

const serverSchema = z.object({ url: z.string(), headers: z.record(z.string(), z.string()).optional() });
const { url, headers } = serverSchema.parse(JSON.parse(process.env.ZORVA_SSE_SERVER ?? '{}'));

const codex = new StdioServerTransport();
/** The messages with which Codex has opened the session. The server expects them on every new connection. */
const openingMessages: JSONRPCMessage[] = [];
/** The requests of Codex that the server has not answered yet. */
const openRequests = new Set<RequestId>();
let connection: Promise<SSEClientTransport> | undefined = connect();

process.stdin.once('end', () => process.exit());
await connection; // If this fails, the program ends, and Codex reports that the server did not start.
codex.onmessage = (message) => void passToServer(message);
await codex.start();

async function passToServer(message: JSONRPCMessage): Promise<void> {
  if ('method' in message && 'id' in message) openRequests.add(message.id);
  try {
    const server = await (connection ??= connect());
    if ('method' in message && /^(notifications\/)?initialize/.test(message.method)) openingMessages.push(message);
    await server.send(message);
  } catch (error) {
    loseConnection(error);
  }
}

async function connect(): Promise<SSEClientTransport> {
  const server = new SSEClientTransport(new URL(url), { requestInit: { headers } });
  server.onmessage = (message) => {
    const isAnswer = !('method' in message);
    // On a new connection, the server answers the opening messages again. Codex already has the first answer.
    if (isAnswer && (message.id === undefined || !openRequests.delete(message.id))) return;
    void codex.send(message);
  };
  await server.start();
  server.onerror = (error) => {
    void server.close();
    loseConnection(error);
  };
  for (const message of openingMessages) await server.send(message);
  return server;
}

/** Reports the open requests as failed, because Codex would wait minutes for their answers. */
function loseConnection(reason: unknown): void {
  connection = undefined;
  const error = { code: -32000, message: `The connection to the server was lost: ${String(reason)}` };
  for (const id of openRequests) void codex.send({ jsonrpc: '2.0', id, error });
  openRequests.clear();
}
