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
 * Why a call of a file tool must not run: it would leave a configuration file that the application cannot use. Null for
 * any other call.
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

/** Of a patch, only an added file's new text is known. */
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
  // What the edit looks for is not there, and the tool says so itself.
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

/** The text that the call makes of a file's. Null when the input does not tell. */
function applyCall({ name, input }: ToolCall, text: string): string | null {
  if (name === 'Write') return typeof input.content === 'string' ? input.content : null;
  const edits = editsSchema.safeParse(name === 'MultiEdit' ? input.edits : [input]).data;
  if (!edits) return null;
  return edits.reduce(
    // Given as a text, the new one could refer to the old by "$&".
    (edited, { old_string, new_string, replace_all }) =>
      replace_all ? edited.replaceAll(old_string, () => new_string) : edited.replace(old_string, () => new_string),
    text,
  );
}

/** With the line ends that the tools show the model. Empty for a missing file, which an edit of nothing makes. */
function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8').replaceAll('\r\n', '\n');
  } catch {
    return '';
  }
}

/** A link may lead to a configuration file, and a skill's folder may be a link that leads out of the workspace. */
function findConfigFile(file: string, workspaceRoot: string): ConfigFileDetection | null {
  const leadingTo = (path: string) => followLinks(path) ?? path;
  const realFile = leadingTo(file);
  return (
    detectConfigFileType(file, workspaceRoot) ??
    detectConfigFileType(realFile, leadingTo(workspaceRoot)) ??
    detectAppConfigFileType(join(CONFIG_DIR, relative(leadingTo(CONFIG_DIR), realFile)))
  );
}
