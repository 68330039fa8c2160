/*
 * Turns the loosely typed input of a tool call into a `ToolCall`, a union whose `kind` tells which
 * fields exist. The labels, file changes and overlays all read calls through `readToolCall`, so a
 * field name of a tool needs to be known only here. The function lowercases the tool name, picks a
 * case and reads the fields through helpers that drop values of the wrong type. Edits may also
 * arrive as patches, which `readPatch` gathers from the result or the input.
 */
import type { ChangedFile } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import { type Fields, fieldsIn, listIn, textIn } from '../lib/json.ts';
import type { ActivityItem, TodoItem } from './activity.ts';

/**
 * Must be in lower case, because `readToolCall` compares it with the lowercased tool name.
 */
export const LLM_TOOL = 'mcp__session__call_llm';

/** The parts of a tool call that the interface shows. */
export type ToolCall =
  | { kind: 'edit'; path?: string; original: string; modified: string }
  /** An edit of several files, each with a unified diff. */
  | { kind: 'patch'; path?: string; files: Partial<ChangedFile>[] }
  | { kind: 'write'; path?: string; content?: string }
  /** `command` is the shell command that was recognised as reading a file. */
  | { kind: 'read'; path?: string; command?: string }
  | { kind: 'command'; command: string; description?: string }
  | { kind: 'grep'; pattern: string; folder: string; outputMode: string }
  | { kind: 'glob'; pattern: string; folder: string }
  | { kind: 'web-search' }
  | { kind: 'sub-agent'; description?: string; agentType?: string }
  | { kind: 'sub-agent-output'; taskId?: string }
  | { kind: 'todos'; todos?: TodoItem[] }
  | { kind: 'skill'; skill?: string }
  | { kind: 'llm'; model?: string }
  | { kind: 'other' };

/**
 * Reads the input of a tool call. The input can have any form, because the model wrote it. A field of the wrong type
 * counts as absent.
 */
export function readToolCall({
  toolName = '',
  toolInput,
  fileResult,
}: Pick<ActivityItem, 'toolName' | 'toolInput' | 'fileResult'>): ToolCall {
  const input = fieldsIn(toolInput);
  const text = (key: string) => textIn(input[key]);
  // With `||`, an empty `file_path` also falls back to `path`.
  const path = text('file_path') || text('path');

  switch (toolName.toLowerCase()) {
    // A patch takes precedence over `old_string` and `new_string`. Without one, missing texts
    // become empty strings, so the diff code can rely on strings.
    case 'edit':
      return (
        readPatch(input, fileResult) ?? {
          kind: 'edit',
          path,
          original: text('old_string') ?? '',
          modified: text('new_string') ?? '',
        }
      );
    case 'write':
      // The path of the first changed file is used only if the input names no path of its own.
      return { kind: 'write', path: path ?? readPatch(input)?.path, content: text('content') };
    case 'read':
      return { kind: 'read', path, command: text('_command') };
    case 'bash':
      return { kind: 'command', command: text('command') ?? '', description: text('description') };
    case 'grep':
      return {
        kind: 'grep',
        pattern: text('pattern') ?? '',
        folder: text('path') || '.',
        outputMode: text('output_mode') || 'files_with_matches',
      };
    case 'glob':
      return { kind: 'glob', pattern: text('pattern') || '*', folder: text('path') || '.' };
    case 'websearch':
      return { kind: 'web-search' };
    case 'task':
      return { kind: 'sub-agent', description: text('description'), agentType: text('subagent_type') };
    case 'taskoutput':
      return { kind: 'sub-agent-output', taskId: text('task_id') };
    case 'todowrite':
      return { kind: 'todos', todos: listIn(input.todos)?.filter(isRecord).map(readTodo) };
    case 'skill':
      return { kind: 'skill', skill: text('skill') };
    case LLM_TOOL:
      return { kind: 'llm', model: text('model') };
    default:
      return { kind: 'other' };
  }
}

function readPatch(
  input: Fields,
  fileResult?: ActivityItem['fileResult'],
): Extract<ToolCall, { kind: 'patch' }> | undefined {
  // The changes recorded in the result win over those requested in the input. Entries from the
  // input carry only a path and a diff. Having no `kind`, they later count as edits rather than
  // new files.
  const files: Partial<ChangedFile>[] | undefined =
    fileResult?.kind === 'changes'
      ? fileResult.files
      : listIn(input.changes)
          ?.map(fieldsIn)
          .map(({ path, diff }) => ({ path: textIn(path), diff: textIn(diff) }));
  // An empty list is truthy and still gives a patch, with no files and no path.
  return files && { kind: 'patch', path: files[0]?.path, files };
}

function readTodo({ content, status, activeForm }: Fields): TodoItem {
  return {
    content: textIn(content) ?? '',
    status: status === 'in_progress' || status === 'completed' ? status : 'pending',
    activeForm: textIn(activeForm),
  };
}
