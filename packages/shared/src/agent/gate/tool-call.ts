import type { BasePermissionRequest } from '@zorva-agent/core';
import * as z from 'zod';
import type { PermissionsContext } from '../../permissions/index.ts';
import type { Shell } from '../commands/index.ts';

/** A tool call as the model made it. The input may hold anything. */
export interface ToolCall {
  name: string;
  input: Record<string, unknown>;
}

/** What an MCP server says about a tool, if anything. It is believed only for sources that the user has connected. */
export const toolHintsSchema = z
  .object({
    readOnlyHint: z.boolean().optional().catch(undefined),
    destructiveHint: z.boolean().optional().catch(undefined),
  })
  .catch({});

export type ToolHints = z.infer<typeof toolHintsSchema>;

/** The session that makes the call. */
export interface SessionContext extends PermissionsContext {
  /** The two folders that the session may always write to. */
  plansFolderPath: string;
  dataFolderPath: string;
  /** Of the application's own tools, those that run without a question. */
  harmlessSessionTools?: readonly string[];
  workingDirectory?: string;
  /** The current folder of the runtime's shell. */
  cwd?: string;
  /** What the server says about the tool that is called. */
  hints?: ToolHints;
}

export type ToolPermissionResult =
  | { kind: 'allow' }
  /** The call waits for the user's yes to what `command` says. */
  | { kind: 'ask'; type?: BasePermissionRequest['type']; command: string }
  /** The model gets the reason, which says what to do instead. */
  | { kind: 'refuse'; reason: string };

const WRITING_TOOLS = ['Write', 'Edit', 'MultiEdit', 'NotebookEdit'];
const KNOWN_NAMES = new Map([
  ...['Bash', 'PowerShell', 'Task', ...WRITING_TOOLS].map((name) => [name.toLowerCase(), name] as const),
  // The Claude runtime lists it as "Task", and calls it by this name.
  ['agent', 'Task'],
]);

const inputSchema = z.record(z.string(), z.unknown()).catch({});

/** A patch is a call of "Edit" with these `changes`. The `diff` of an added file is its whole text. */
export const fileChangesSchema = z.array(
  z.object({
    path: z.string(),
    kind: z.object({ type: z.enum(['add', 'update', 'delete']), move_path: z.string().nullish() }),
    diff: z.string(),
  }),
);

export type FileChange = z.infer<typeof fileChangesSchema>[number];

export function toToolCall(toolName: string, toolInput: unknown): ToolCall {
  return { name: KNOWN_NAMES.get(toolName.toLowerCase()) ?? toolName, input: inputSchema.parse(toolInput) };
}

/** The shell of a tool that runs commands. */
export function shellOf(name: string): Shell | null {
  if (name === 'PowerShell') return 'powershell';
  return name === 'Bash' ? 'bash' : null;
}

export function isWritingTool(name: string): boolean {
  return WRITING_TOOLS.includes(name);
}

/**
 * The paths that a file tool may write to. Each tool reads only one of these fields, but a call can fill them all, so
 * all of them count.
 */
export function writeTargets(call: ToolCall): unknown[] {
  const { file_path, notebook_path, path } = call.input;
  const patched = fileChanges(call).flatMap((change) => [change.path, change.kind.move_path ?? undefined]);
  return [file_path, notebook_path, path, ...patched].filter((target) => target !== undefined && target !== '');
}

/** Those of a patch; none for any other call. */
export function fileChanges({ input }: ToolCall): FileChange[] {
  return fileChangesSchema.safeParse(input.changes).data ?? [];
}

/** The server and the tool in the full name of an MCP tool. */
export function parseMcpName(name: string): { server: string; tool: string } | null {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/s.exec(name) ?? [];
  return server && tool ? { server, tool } : null;
}

/** For people to read. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
}
