import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import * as z from 'zod';

// Codex cannot talk to MCP servers of the older type "sse". For each of these servers, it starts this program, which
// passes the messages on in both directions.

const serverSchema = z.object({ url: z.string(), headers: z.record(z.string(), z.string()).optional() });
const { url, headers } = serverSchema.parse(JSON.parse(process.env.ZORVA_SSE_SERVER ?? '{}'));

const server = new SSEClientTransport(new URL(url), { requestInit: { headers } });
const codex = new StdioServerTransport();
pass(codex, server);
pass(server, codex);
process.stdin.once('end', () => process.exit());
await server.start();
await codex.start();

function pass(from: Transport, to: Transport): void {
  from.onmessage = (message) => void to.send(message).catch(fail);
  from.onclose = () => process.exit();
}

/** Ends this program, so that Codex reports a failed call instead of waiting for its answer. */
function fail(error: unknown): void {
  process.stderr.write(`${String(error)}\n`);
  process.exit(1);
}
