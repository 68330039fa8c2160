import { permissionsConfigCache, type MergedPermissionsConfig } from '../../permissions/index.ts';
import {
  extractBashWriteTarget,
  formatBashRejectionMessage,
  getBashRejectionReason,
  type Shell,
} from '../commands/index.ts';
import { isApiCallAllowedWithConfig, readApiCall } from './api-calls.ts';
import { askAbout } from './ask-mode.ts';
import { asksEachTime, isHarmless } from './harmless-tools.ts';
import { isReadOnlyMcpToolWithConfig } from './mcp-tools.ts';
import {
  explainApiCall,
  getBlockReasonWithConfig,
  explainIsolation,
  explainMissingCommand,
  explainWrite,
} from './refusals.ts';
import {
  isWritingTool,
  shellOf,
  toToolCall,
  writeTargets,
  type SessionContext,
  type ToolCall,
  type ToolHints,
  type ToolPermissionResult,
} from './tool-call.ts';
import { matchesAllowedWritePath, mayWriteInSession } from './write-access.ts';

/**
 * In Explore mode, a call may change only the session's own folders and what a rule allows. The user is asked only about
 * scripts, and about texts in their preferences.
 */
export function judgeInExploreMode(call: ToolCall, session: SessionContext): ToolPermissionResult {
  const rules = permissionsConfigCache.getMergedConfig(session);
  const reason = findObjection(call, rules, session);
  if (reason === null) return { kind: 'allow' };
  return asksEachTime(call) && !isBlocked(call.name, rules) ? askAbout(call, session) : { kind: 'refuse', reason };
}

/** Checks outside a session whether a tool of an MCP source may run in Explore mode. */
export function isMcpToolAllowedInExploreMode(
  name: string,
  rules: MergedPermissionsConfig,
  hints: ToolHints = {},
): boolean {
  return !isBlocked(name, rules) && isReadOnlyMcpToolWithConfig(name, rules, hints);
}

function findObjection(call: ToolCall, rules: MergedPermissionsConfig, session: SessionContext): string | null {
  const { name, input } = call;
  // The writing tools are in every list of blocked tools. In Explore mode they may still write to some files, so they
  // are judged before `isBlocked`.
  if (isWritingTool(name)) return objectToWriting(call, rules, session);
  if (isBlocked(name, rules)) return getBlockReasonWithConfig(name, rules);
  if (isHarmless(call, session)) return null;
  const shell = shellOf(name);
  if (shell) return objectToCommand(call, shell, rules, session);

  const apiCall = readApiCall(call, session.workspaceRootPath);
  if (apiCall) return isApiCallAllowedWithConfig(apiCall, rules) ? null : explainApiCall(apiCall, rules);
  if (isReadOnlyMcpToolWithConfig(name, rules, session.hints)) return null;
  return input.isolation ? explainIsolation(rules) : getBlockReasonWithConfig(name, rules);
}

function isBlocked(name: string, { blockedTools }: MergedPermissionsConfig): boolean {
  // A rule that blocks "Bash" blocks the commands of every shell.
  const names = [name, ...(shellOf(name) ? ['Bash'] : [])].map((each) => each.toLowerCase());
  return [...blockedTools].some((blocked) => names.includes(toToolCall(blocked, {}).name.toLowerCase()));
}

function objectToWriting(call: ToolCall, rules: MergedPermissionsConfig, session: SessionContext): string | null {
  const targets = writeTargets(call);
  if (targets.length === 0) return getBlockReasonWithConfig(call.name, rules);
  for (const target of targets) {
    if (typeof target !== 'string') return getBlockReasonWithConfig(call.name, rules);
    if (mayWriteInSession(target, session) || matchesAllowedWritePath(target, rules.allowedWritePaths)) continue;
    return explainWrite(call.name, target, rules, session);
  }
  return null;
}

function objectToCommand(
  call: ToolCall,
  shell: Shell,
  rules: MergedPermissionsConfig,
  session: SessionContext,
): string | null {
  const { command } = call.input;
  if (typeof command !== 'string') return explainMissingCommand(rules);
  const mayWriteTo = (path: string) => mayWriteInSession(path, session);
  const rejection = getBashRejectionReason(command, rules, { mayWriteTo, cwd: session.cwd, shell });
  if (!rejection) return null;
  // An objection already names the reason, and the `>` can be a comparison, as in `awk '$1 > 2'`.
  const hasObjection = rejection.type === 'no_safe_pattern' && rejection.objection !== undefined;
  const target = hasObjection ? null : extractBashWriteTarget(command);
  return target && !mayWriteTo(target)
    ? explainWrite('Write', target, rules, session)
    : formatBashRejectionMessage(rejection, rules);
}
