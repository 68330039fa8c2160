import { readFileSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import * as z from 'zod';
import {
  CONFIG_DIR,
  detectAppConfigFileType,
  detectConfigFileType,
  validateConfigFileContent,
  type ConfigFileDetection,
} from '../../config/index.ts';
import { createLogger, followLinks } from '../../utils/index.ts';
import { formatValidationResult } from '../../validation/index.ts';
import { fileChanges, isWritingTool, writeTargets, type FileChange, type ToolCall } from '../gate/tool-call.ts';

const log = createLogger('agent');

/**
 * Returns the reason to refuse a call of a file tool that would leave an invalid configuration file. Returns null for
 * every other call.
 */
export function validateConfigWrite(call: ToolCall, workspaceRoot: string, cwd: string): string | null {
  if (!isWritingTool(call.name)) return null;
  for (const change of fileChanges(call)) {
    const reason = objectToChange(change, workspaceRoot, cwd);
    if (reason) return reason;
  }
  for (const target of writeTargets({ ...call, input: { ...call.input, changes: undefined } })) {
    const reason = typeof target === 'string' && objectToWrite(call, resolve(cwd, target), workspaceRoot);
    if (reason) return reason;
  }
  return null;
}

/**
 * Returns the reason to refuse one change of a patch, or null. A change to an existing configuration file is refused,
 * because the patch does not contain the whole new text, so the result cannot be checked.
 */
function objectToChange({ path, kind, diff }: FileChange, workspaceRoot: string, cwd: string): string | null {
  const file = resolve(cwd, kind.move_path ?? path);
  if (kind.type === 'add') return objectToWrite({ name: 'Write', input: { content: diff } }, file, workspaceRoot);
  const configFile = kind.type === 'update' && findConfigFile(file, workspaceRoot);
  if (!configFile) return null;
  return `Cannot check this change to ${configFile.displayFile}. Add the file whole, with "*** Add File:".`;
}

function objectToWrite(call: ToolCall, file: string, workspaceRoot: string): string | null {
  const configFile = findConfigFile(file, workspaceRoot);
  if (!configFile) return null;
  const { displayFile } = configFile;
  const before = readText(file);
  const after = applyCall(call, before);
  if (after === null) return `Cannot check this change to ${displayFile}. Use Write with the whole \`content\`.`;
  // An edit whose old text is not in the file changes nothing. The tool itself reports that.
  if (call.name !== 'Write' && after === before) return null;

  const result = validateConfigFileContent(configFile, after);
  if (result.valid) return null;
  log.debug(`Config validation blocked ${call.name} to ${displayFile}: ${result.errors.length} errors`);
  return [
    `Cannot write invalid config to ${displayFile}.`,
    formatValidationResult(result),
    'Fix the errors above and try again.',
  ].join('\n\n');
}

const editsSchema = z.array(
  z.object({ old_string: z.string(), new_string: z.string(), replace_all: z.boolean().optional() }),
);

/** Returns the file's text after the call, or null when the input is not valid. */
function applyCall({ name, input }: ToolCall, text: string): string | null {
  if (name === 'Write') return typeof input.content === 'string' ? input.content : null;
  const edits = editsSchema.safeParse(name === 'MultiEdit' ? input.edits : [input]).data;
  if (!edits) return null;
  return edits.reduce(
    // The replacement is a function, because `replace` would expand "$&" in a string.
    (edited, { old_string, new_string, replace_all }) =>
      replace_all ? edited.replaceAll(old_string, () => new_string) : edited.replace(old_string, () => new_string),
    text,
  );
}

/**
 * Returns the file's text with "\n" as line ends, as the file tools show it to the model. Returns an empty text for a
 * missing file, because an edit can create the file.
 */
function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8').replaceAll('\r\n', '\n');
  } catch {
    return '';
  }
}

/**
 * Returns the configuration file that a path leads to, or null. Follows links, because a link can point to a
 * configuration file, and a skill's folder can be a link to a folder outside the workspace.
 */
function findConfigFile(file: string, workspaceRoot: string): ConfigFileDetection | null {
  const leadingTo = (path: string) => followLinks(path) ?? path;
  const realFile = leadingTo(file);
  return (
    detectConfigFileType(file, workspaceRoot) ??
    detectConfigFileType(realFile, leadingTo(workspaceRoot)) ??
    detectAppConfigFileType(join(CONFIG_DIR, relative(leadingTo(CONFIG_DIR), realFile)))
  );
}
