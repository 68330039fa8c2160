import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { leaveRefreshingToMainProcess } from '../auth/index.ts';
import type { ToolService } from './stdio-protocol.ts';
import { errorResponse, type Tool, type ToolAnswer } from './tool.ts';

interface ToolServerOptions<Context> {
  name: string;
  tools: readonly Tool<Context>[];
  context: Context;
  /** Converts the server's own errors into answers, in the same form as those of its tools. */
  toError?: (message: string) => ToolAnswer;
}

/** Creates a server in the form that the Claude runtime needs. Each server accepts only one connection. */
export async function createInProcessServer<Context>(options: ToolServerOptions<Context>) {
  // The library is loaded here and not at the start of the application, because it would slow down the start.
  const [{ McpServer }, { CallToolRequestSchema, ListToolsRequestSchema }] = await Promise.all([
    import('@modelcontextprotocol/sdk/server/mcp.js'),
    import('@modelcontextprotocol/sdk/types.js'),
  ]);
  const { name, tools } = options;
  const instance = new McpServer({ name, version: '1.0.0' }, { capabilities: { tools: {} } });
  instance.server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: tools.map(describeTool) }));
  instance.server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    const callId = params._meta?.['claudecode/toolUseId'];
    const knownId = typeof callId === 'string' ? callId : undefined;
    return toResult(await callTool(options, params.name, params.arguments, signal, knownId));
  });
  return { type: 'sdk' as const, name, instance };
}

/**
 * Creates the tools for a server that runs as its own process. They are the same as those of `createInProcessServer`.
 */
export function createProgramTools<Context>(options: Omit<ToolServerOptions<Context>, 'name'>): ToolService {
  leaveRefreshingToMainProcess();
  return {
    list: () => options.tools.map(describeTool),
    call: async (name, input, signal) => toResult(await callTool(options, name, input, signal)),
  };
}

/** Checks the input and runs the tool. Never throws: the answer contains the error. */
export async function callTool<Context>(
  { tools, context, toError = errorResponse }: Omit<ToolServerOptions<Context>, 'name'>,
  name: string,
  input: unknown,
  signal = new AbortController().signal,
  callId?: string,
): Promise<ToolAnswer> {
  const tool = tools.find((candidate) => candidate.name === name);
  if (!tool) return toError(`Unknown tool: ${name}`);
  const { data, error } = tool.input.safeParse(input ?? {});
  if (error) return toError(`Invalid input for tool '${name}':\n${z.prettifyError(error)}`);
  try {
    return await tool.run(context, data, signal, callId);
  } catch (failure) {
    return toError(`Tool '${name}' failed: ${reasonOf(failure)}`);
  }
}

export function describeTool<Context>({ name, description, input, isReadOnly }: Tool<Context>) {
  const inputSchema = { ...z.toJSONSchema(input, { io: 'input' }), type: 'object' };
  return { name, description, inputSchema, ...(isReadOnly && { annotations: { readOnlyHint: true } }) };
}

/** Returns only text. If the answer also had structured content, a runtime would show that instead of the text. */
function toResult({ text, isError }: ToolAnswer) {
  return { content: [{ type: 'text' as const, text }], ...(isError && { isError }) };
}
