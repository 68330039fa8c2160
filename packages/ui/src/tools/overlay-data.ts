/*
 * Chooses how the result of a tool activity is displayed and prepares the data for that view.
 * `extractOverlayData` adds the activity's error to what `readResult` returns. `readResult` lets
 * `readToolCall` interpret the input, then picks a view by the kind of call and leaves the parsing
 * of the result text to the functions in `results.ts`. Kinds without a case of their own, such as
 * edits and sub-agents, are shown as JSON or as plain text.
 */
import type { TerminalOverlayData } from '../code/terminal-overlay-data.ts';
import { classifyFile, getFileExtension } from '../lib/file-kinds.ts';
import { parseJsonStructure, stringifyJson } from '../lib/json.ts';
import type { ActivityItem } from './activity.ts';
import {
  formatWebSearchLinks,
  parseBashResult,
  parseGlobResult,
  parseGrepResult,
  parseReadResult,
  type ReadResult,
} from './results.ts';
import { readToolCall } from './tool-call.ts';

export interface CodeData extends ReadResult {
  filePath: string;
  mode?: 'read' | 'write';
  language?: string;
  /**
   * A read through a shell command keeps this only if its line numbers are known. Otherwise
   * `readResult` opens it as a terminal.
   */
  command?: string;
}

/** The content of the overlay that a finished activity opens. */
export type OverlayData = { error?: string } & (
  | ({ type: 'code' } & CodeData)
  | ({ type: 'terminal' } & TerminalOverlayData)
  | { type: 'document'; content: string; filePath?: string; title?: string; toolName?: string }
  | { type: 'json'; data: unknown; title?: string; filePath?: string }
  | { type: 'generic'; content: string; title: string }
  | { type: 'image' | 'pdf'; filePath: string }
);

export function extractOverlayData(activity: ActivityItem): OverlayData {
  // The error comes after the spread, so it applies to whichever view was chosen.
  return { ...readResult(activity), error: activity.error };
}

function readResult(activity: ActivityItem): OverlayData {
  const { content: text = '', displayName, toolName, toolInput, fileResult, status } = activity;
  const call = readToolCall(activity);
  // The failed status matters to the parser: a plain text that begins with "Exit code 1" yields
  // the exit code 1 only if the activity failed.
  const terminal = (command: string, description = ''): OverlayData => ({
    type: 'terminal',
    toolType: 'bash',
    command,
    description,
    ...parseBashResult(text, status === 'error'),
  });
  switch (call.kind) {
    // The order of the checks matters. A structured `fileResult` is preferred, then a shell
    // command goes to the terminal, and only then is the text itself examined.
    case 'read': {
      const filePath = call.path ?? 'file';
      const file = { type: 'code', mode: 'read', filePath, command: call.command } as const;
      if (fileResult?.kind === 'picture') return { type: 'image', filePath };
      if (fileResult?.kind === 'lines') return { ...file, content: text, startLine: fileResult.startLine };
      // The terminal shows no line numbers, which are unknown after a command such as `tail`.
      if (call.command) return terminal(call.command);
      // Without a `fileResult`, as in messages from older versions and for PDFs, the line numbers are read from the text.
      const result = parseReadResult(text);
      const { type } = classifyFile(call.path ?? '');
      // The result for an image or a PDF contains no text, unless the file was read line by line, such as an SVG
      // drawing.
      const isText = result.startLine !== undefined || status === 'error';
      // Tests `call.path` rather than `filePath`, so the placeholder 'file' is never opened as an
      // image or a PDF. A failed read stays text, which keeps its message visible.
      if (call.path && !isText && (type === 'image' || type === 'pdf')) return { type, filePath: call.path };
      return { ...file, ...result };
    }
    case 'write': {
      // With `??`, writing an empty file shows empty content. The tool's own message appears only
      // if the input has no content.
      const file = { filePath: call.path ?? 'file', content: call.content ?? text };
      // For example, `notes.md` opens as a document and `cart.ts` as code.
      const isDocument = ['md', 'txt'].includes(getFileExtension(file.filePath));
      return isDocument ? { type: 'document', toolName: 'Write', ...file } : { type: 'code', mode: 'write', ...file };
    }
    case 'command':
      return terminal(call.command, call.description || displayName);
    case 'grep':
      return {
        type: 'terminal',
        toolType: 'grep',
        ...parseGrepResult(text, call.pattern, call.folder, call.outputMode),
      };
    case 'glob':
      return { type: 'terminal', toolType: 'glob', ...parseGlobResult(text, call.pattern, call.folder) };
    case 'web-search':
      return {
        type: 'document',
        toolName: 'WebSearch',
        title: 'Web Search Results',
        content: formatWebSearchLinks(text),
      };
    default: {
      const title = displayName || toolName;
      const data = parseJsonStructure(text);
      if (data !== undefined) return { type: 'json', data, title: title || 'JSON Result' };
      // If the result is empty, the input of the call is shown instead, as indented JSON.
      return { type: 'generic', content: text || stringifyJson(toolInput, 2), title: title || 'Activity' };
    }
  }
}
