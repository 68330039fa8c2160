import type { BasePermissionRequest } from '@zorva-agent/core';
import * as z from 'zod';
import type { PermissionsContext } from '../../permissions/index.ts';
import type { Shell } from '../commands/index.ts';

/** A tool call as the model wrote it. The input can contain anything. */
export interface ToolCall {
  name: string;
  input: Record<string, unknown>;
}

/** Hints that an MCP server may give about a tool. They are trusted only for sources that the user has connected. */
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
  /** The application's own tools that run without a question. */
  harmlessSessionTools?: readonly string[];
  workingDirectory?: string;
  /** The current folder of the runtime's shell. */
  cwd?: string;
  /** The hints of the MCP server about the called tool. */
  hints?: ToolHints;
}

export type Question = Required<Pick<BasePermissionRequest, 'command' | 'covers'>> &
  Pick<BasePermissionRequest, 'type' | 'links'>;

export type ToolPermissionResult =
  | { kind: 'allow' }
  /** The user must allow the call. The question shows the other fields. */
  | ({ kind: 'ask' } & Question)
  /** The model receives the reason, which suggests an alternative. */
  | { kind: 'refuse'; reason: string };

const WRITING_TOOLS = ['Write', 'Edit', 'MultiEdit', 'NotebookEdit'];
const KNOWN_NAMES = new Map([
  ...['Bash', 'PowerShell', 'Task', ...WRITING_TOOLS].map((name) => [name.toLowerCase(), name] as const),
  // The Claude runtime lists this tool as "Task" but reports its calls as "Agent".
  ['agent', 'Task'],
]);

const inputSchema = z.record(z.string(), z.unknown()).catch({});

/**
 * The field `changes` in the input of a patch. A patch is handled as a call of "Edit". For an added file, `diff` is the
 * whole text of the file.
 */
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

/** Returns the shell that the tool uses, or null if it runs no commands. */
export function shellOf(name: string): Shell | null {
  if (name === 'PowerShell') return 'powershell';
  return name === 'Bash' ? 'bash' : null;
}

export function isWritingTool(name: string): boolean {
  return WRITING_TOOLS.includes(name);
}

/**
 * Returns all paths that a call of a file tool could write to. Each tool uses only one of these fields, but the model
 * can fill in all of them, so all are checked.
 */
export function writeTargets(call: ToolCall): unknown[] {
  const { file_path, notebook_path, path } = call.input;
  const patched = fileChanges(call).flatMap((change) => [change.path, change.kind.move_path ?? undefined]);
  return [file_path, notebook_path, path, ...patched].filter((target) => target !== undefined && target !== '');
}

/** Returns the changes of a patch, or an empty list for any other call. */
export function fileChanges({ input }: ToolCall): FileChange[] {
  return fileChangesSchema.safeParse(input.changes).data ?? [];
}

/** Splits the full name of an MCP tool into its server and tool. */
export function parseMcpName(name: string): { server: string; tool: string } | null {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/s.exec(name) ?? [];
  return server && tool ? { server, tool } : null;
}

/** Returns a text unchanged, and any other value as JSON. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
}
