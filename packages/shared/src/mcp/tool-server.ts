import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import * as z from 'zod';
import { reasonOf } from '../validation/index.ts';
import { errorResponse, type Tool, type ToolAnswer } from './tool.ts';

export interface ToolServerOptions<Context> {
  name: string;
  version?: string;
  tools: readonly Tool<Context>[];
  context: Context;
  /** Words the server's own refusals, as its tools word theirs. */
  toError?: (message: string) => ToolAnswer;
}

/** A server takes one connection in its life. */
export async function createToolServer<Context>(options: ToolServerOptions<Context>): Promise<McpServer> {
  // The application starts without them: to load them takes a while.
  const [{ McpServer }, { CallToolRequestSchema, ListToolsRequestSchema }] = await Promise.all([
    import('@modelcontextprotocol/sdk/server/mcp.js'),
    import('@modelcontextprotocol/sdk/types.js'),
  ]);
  const { name, version = '1.0.0', tools } = options;
  const instance = new McpServer({ name, version }, { capabilities: { tools: {} } });
  instance.server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: tools.map(describeTool) }));
  instance.server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    const { text, isError } = await callTool(options, params.name, params.arguments, signal);
    // No structured content beside it: a runtime would show that in place of the text.
    return { content: [{ type: 'text', text }], ...(isError && { isError }) };
  });
  return instance;
}

/** The same, as the Claude runtime takes it. */
export async function createInProcessServer<Context>(options: ToolServerOptions<Context>) {
  return { type: 'sdk' as const, name: options.name, instance: await createToolServer(options) };
}

/** Checks the input and runs the tool. Never fails: the answer says what went wrong. */
export async function callTool<Context>(
  { tools, context, toError = errorResponse }: Omit<ToolServerOptions<Context>, 'name'>,
  name: string,
  input: unknown,
  signal = new AbortController().signal,
): Promise<ToolAnswer> {
  const tool = tools.find((candidate) => candidate.name === name);
  if (!tool) return toError(`Unknown tool: ${name}`);
  const { data, error } = tool.input.safeParse(input ?? {});
  if (error) return toError(`Invalid input for tool '${name}':\n${z.prettifyError(error)}`);
  try {
    return await tool.run(context, data, signal);
  } catch (failure) {
    return toError(`Tool '${name}' failed: ${reasonOf(failure)}`);
  }
}

function describeTool<Context>({ name, description, input, isReadOnly }: Tool<Context>) {
  const inputSchema = { ...z.toJSONSchema(input, { io: 'input' }), type: 'object' };
  return { name, description, inputSchema, ...(isReadOnly && { annotations: { readOnlyHint: true } }) };
}
