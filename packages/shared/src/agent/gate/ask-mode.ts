import { isAbsolute } from 'node:path';
import { permissionsConfigCache } from '../../permissions/index.ts';
import { findToolSource, paths } from '../../utils/index.ts';
import { findLinksOutside, getBashRejectionReason } from '../commands/index.ts';
import { readApiCall } from './api-calls.ts';
import { asksEachTime, isHarmless, isScript } from './harmless-tools.ts';
import { coverageOfLine } from './remembered-commands.ts';
import {
  isWritingTool,
  parseMcpName,
  shellOf,
  textOf,
  writeTargets,
  type Question,
  type SessionContext,
  type ToolCall,
  type ToolPermissionResult,
} from './tool-call.ts';
import { coverageOfWrite } from './write-access.ts';

/**
 * In Ask to Edit mode, the user must allow every call that may change something, unless an earlier "always allow"
 * covers it.
 */
export function judgeInAskMode(
  call: ToolCall,
  session: SessionContext,
  alwaysAllowed: ReadonlySet<string>,
): ToolPermissionResult {
  if (isHarmless(call, session)) return { kind: 'allow' };
  const covers = findCoverage(call, session);
  return covers?.every((entry) => alwaysAllowed.has(entry)) ? { kind: 'allow' } : askAbout(call, session, covers ?? []);
}

/**
 * Returns the later calls that the answer "always allow" would also permit. Null means that the answer would permit
 * only this call.
 */
function findCoverage(call: ToolCall, session: SessionContext): string[] | null {
  const { name, input } = call;
  if (isWritingTool(name)) {
    const folders = writeTargets(call).map((target) => coverageOfWrite(textOf(target), session));
    return folders.length > 0 && folders.every(Boolean) ? folders.map((folder) => `${name} ${folder}`) : null;
  }
  const shell = shellOf(name);
  if (shell) {
    if (typeof input.command !== 'string') return null;
    const rules = permissionsConfigCache.getMergedConfig(session);
    // The answer "always allow" never covers a PowerShell command that changes something. Remembered commands are
    // compared in the syntax of bash, and the same line can do more in PowerShell.
    if (shell === 'powershell') {
      return getBashRejectionReason(input.command, rules, { cwd: session.cwd, shell }) ? null : [];
    }
    const coverage = coverageOfLine(input.command, rules, session);
    // The answer does not cover a command that changes something behind a link, because it was given for this folder.
    if (coverage?.length && findLinksOutside(input.command, shell, folderOf(session)).size > 0) return null;
    return coverage && coverage.map((entry) => `$ ${entry}`);
  }
  if (!parseMcpName(name) || asksEachTime(call)) return null;
  const apiCall = readApiCall(call, session.workspaceRootPath);
  return [apiCall ? `${name} ${apiCall.method.toUpperCase()} ${apiCall.path}` : name];
}

/** If `covers` is empty, the form does not offer the answer "always allow". */
export function askAbout(call: ToolCall, session: SessionContext, covers: string[] = []): ToolPermissionResult {
  return { kind: 'ask', covers, ...describeCall(call, session) };
}

function describeCall(call: ToolCall, session: SessionContext): Omit<Question, 'covers'> {
  const { name, input } = call;
  const cwd = folderOf(session);
  const shell = shellOf(name);
  if (shell) {
    const command = textOf(input.command);
    const links = [...findLinksOutside(command, shell, cwd)].map(([name, file]) => `${name} → ${file}`);
    return { type: 'bash', command, links };
  }
  if (isWritingTool(name)) {
    const files = writeTargets(call).flatMap((target) => filesBehind(target, cwd));
    return { type: 'file_write', command: [...new Set(files)].join(', ') || 'unknown' };
  }
  const { server, tool } = parseMcpName(name) ?? {};
  if (!server) return { command: textOf(input) };
  const owner = findToolSource(name, session.activeSourceSlugs ?? []) ?? server;
  const apiCall = readApiCall(call, session.workspaceRootPath);
  if (apiCall) return { type: 'api_mutation', command: `${owner}: ${apiCall.method} ${apiCall.path}` };
  const script = () => `${textOf(input.language)} > ${textOf(input.outputFile)}\n${textOf(input.script)}`;
  return { type: 'mcp_mutation', command: isScript(call) ? script() : `${owner}/${tool}` };
}

function folderOf({ cwd, workingDirectory }: SessionContext): string {
  return cwd ?? workingDirectory ?? '/';
}

/** Returns the files that a file tool would change. If the path is a link, its name does not show them. */
function filesBehind(target: unknown, cwd: string): string[] {
  const written = typeof target === 'string' ? paths.expandTilde(target) : '';
  const files = written ? paths.findFiles(isAbsolute(written) ? written : `${cwd}/${written}`) : [];
  return files.length > 0 ? files : [textOf(target)];
}
