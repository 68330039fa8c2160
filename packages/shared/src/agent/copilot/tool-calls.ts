import * as z from 'zod';
import { paths } from '../../utils/index.ts';
import { shellOf, type ToolCall } from '../gate/tool-call.ts';
import { toAbsolute, toPatchCall } from '../kept-runtime/patch.ts';

const COPILOT_TOOL_NAME_MAP = new Map(
  Object.entries({
    bash: 'Bash',
    powershell: 'Bash',
    read: 'Read',
    view: 'Read',
    write: 'Write',
    create: 'Write',
    edit: 'Edit',
    insert: 'Edit',
    str_replace: 'Edit',
    str_replace_editor: 'Edit',
    multi_edit: 'MultiEdit',
    notebook_edit: 'NotebookEdit',
    glob: 'Glob',
    list_dir: 'Glob',
    grep: 'Grep',
    rg: 'Grep',
    web_fetch: 'WebFetch',
    web_search: 'WebSearch',
    todo_write: 'TodoWrite',
    task: 'Task',
    task_output: 'TaskOutput',
  }),
);

export const FILE_TOOLS = ['Read', 'Write', 'Edit'];
const FILE_FIELDS = { file_text: 'content', old_str: 'old_string', new_str: 'new_string' };

/** The first and the last line. The last one is -1 if the range goes to the end of the file. */
const rangeSchema = z.array(z.number()).catch([]);
const argumentsSchema = z.record(z.string(), z.unknown()).catch({});

export interface CopilotCall {
  toolName: string;
  toolArgs?: unknown;
  mcpServerName?: string;
  mcpToolName?: string;
}

/** Translates a call to the tool names and fields that the gate and the pages use. Throws if a patch cannot be read. */
export function translateCall({ toolName, toolArgs, mcpServerName, mcpToolName }: CopilotCall, cwd: string): ToolCall {
  const input = parseCopilotToolArgs(toolArgs);
  if (mcpServerName && mcpToolName) return { name: `mcp__${mcpServerName}__${mcpToolName}`, input };
  if (toolName === 'apply_patch') return toPatchCall(toolArgs, cwd);
  const name = COPILOT_TOOL_NAME_MAP.get(toolName) ?? toolName;
  if (name === 'Task') {
    const { agent_type, ...task } = input;
    return { name, input: { ...task, subagent_type: agent_type } };
  }
  if (!FILE_TOOLS.includes(name)) return { name, input };
  // Translates only fields that the runtime reads. Otherwise a call with `content` and `file_text` could pass the check
  // with one text and write the other.
  const fields = Object.entries(FILE_FIELDS).flatMap(([own, usual]) => (own in input ? [[usual, input[own]]] : []));
  const path = typeof input.path === 'string' ? toAbsolute(paths.expandTilde(input.path.trim()), cwd) : input.path;
  return { name, input: { file_path: path, ...Object.fromEntries(fields), ...readRange(input.view_range) } };
}

function readRange(range: unknown): { offset?: number; limit?: number } {
  const [first, last] = rangeSchema.parse(range);
  if (first === undefined) return {};
  return { offset: first, limit: last !== undefined && last >= first ? last - first + 1 : undefined };
}

/**
 * Returns the changed arguments of a call, or undefined if nothing has to change. The runtime must write or search
 * exactly the files that were judged. A background command is detached, so that it outlives the runtime and its output
 * goes to a file.
 */
export function pinArguments(toolArgs: unknown, { name, input }: ToolCall, judged = input): object | undefined {
  if (shellOf(name) && input.mode === 'async') return { ...input, detach: true };
  if (name === 'Grep' && judged.glob) return { ...parseCopilotToolArgs(toolArgs), glob: judged.glob };
  if (!FILE_TOOLS.includes(name) || !input.file_path) return undefined;
  return { ...parseCopilotToolArgs(toolArgs), path: input.file_path };
}

function parseCopilotToolArgs(toolArgs: unknown): ToolCall['input'] {
  try {
    return argumentsSchema.parse(typeof toolArgs === 'string' ? JSON.parse(toolArgs) : toolArgs);
  } catch {
    return {}; // not JSON, but for example the text of a patch
  }
}
