import type { PermissionMode } from '@zorva-agent/core';
import { findGuardedRead, GuardedFiles, MAX_PATH_LENGTH, namesIn } from '../commands/index.ts';
import { askAbout } from './ask-mode.ts';
import { isScript } from './harmless-tools.ts';
import { explainGuardedRead } from './refusals.ts';
import {
  isWritingTool,
  shellOf,
  writeTargets,
  type SessionContext,
  type ToolCall,
  type ToolPermissionResult,
} from './tool-call.ts';

/** Null for a call that would read no guarded file. The others need a yes in every mode, and Explore refuses them. */
export function judgeGuardedCall(
  call: ToolCall,
  session: SessionContext,
  mode: PermissionMode,
): ToolPermissionResult | null {
  const words = findGuardedWords(call, session, mode === 'safe');
  if (words === null) return null;
  return mode === 'safe' ? { kind: 'refuse', reason: explainGuardedRead(words) } : askAbout(call, session);
}

/** What in a call names a guarded file or searches above it, or null. */
export function findGuardedWords(call: ToolCall, session: SessionContext, isExplore = false): string | null {
  const { name, input } = call;
  const cwd = session.cwd ?? session.workingDirectory ?? '/';
  const shell = shellOf(name);
  if (shell) return typeof input.command === 'string' ? findGuardedRead(input.command, shell, cwd, isExplore) : null;
  const files = new GuardedFiles(isExplore);
  const texts = isWritingTool(name) ? textsIn(writeTargets(call)) : textsIn(input);
  const folder = typeof input.path === 'string' && input.path !== '' ? input.path : '.';
  // It does not show binary files, but tells whether they match.
  if (isExplore && /^(?:grep|rg)$/i.test(name) && files.find(folder, cwd) !== null) return folder;
  const names = [
    ...texts.map((text) => pathOf(text.trim())),
    ...(typeof input.pattern === 'string' ? [`${folder}/${input.pattern}`] : []),
    ...(isScript(call) ? texts.flatMap(namesIn) : []),
  ];
  return names.find((text) => isPath(text) && files.find(text, cwd) === 'file') ?? null;
}

/** The path in an address of a file, and any other text as it is. */
function pathOf(text: string): string {
  if (!/^file:/i.test(text) || !URL.canParse(text)) return text;
  const { pathname } = new URL(text);
  try {
    return decodeURIComponent(pathname);
  } catch {
    return pathname; // No file has such an address.
  }
}

/** Long texts are none, and looking for their files would take seconds. */
function isPath(text: string): boolean {
  return text !== '' && text.length <= MAX_PATH_LENGTH;
}

/** Every text in a tool's input, at any depth. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
