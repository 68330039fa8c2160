/*
 * Builds the texts that the model reads when a call is refused, and recognises such a refusal in a
 * result. The caller has already decided to refuse; the functions here only choose the wording,
 * from the tool's name, the API call, the guarded read or the write target. Mode name and shortcut
 * mostly come from the merged rules, and several texts share the ending from `switchMode`.
 */
import { basename, normalize } from 'node:path';
import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { getPathHint, type GuardedRead } from '../commands/index.ts';
import type { ApiCall } from './api-calls.ts';
import { shellOf, type SessionContext } from './tool-call.ts';
import { isInSession } from './write-access.ts';

// Messages to the model when its call is refused. Those of Explore mode tell the model how it can continue.

export const DENIED = 'User denied permission';

/** Checks whether the result of a failed call says that the call was refused. */
export function isRefusal(result: string): boolean {
  // `DENIED` must match exactly, while the other refusals are known by their prefix. The texts
  // built below do not contain that prefix themselves.
  return result === DENIED || result.startsWith('[ERROR] ');
}

type Rules = Pick<MergedPermissionsConfig, 'displayName' | 'shortcutHint'>;

export function getBlockReasonWithConfig(name: string, rules: Rules): string {
  // `what` brings its own verb, so that singular and plural both fit: "Bash commands are" or
  // "WebSearch is".
  const blocked = (what: string, purpose: string) =>
    `${what} blocked in ${rules.displayName}. ${switchMode(purpose, rules)}`;
  if (shellOf(name)) return blocked(`${name} commands are`, 'run commands');
  if (['Write', 'Edit', 'MultiEdit'].includes(name)) return blocked('File modifications are', 'make changes');
  // This test must come before the one for `mcp__`, which also matches these names and would give
  // them the general text.
  if (name.startsWith('mcp__session__')) {
    return blocked('Session configuration changes are', 'create, update, or delete sources and agents');
  }
  if (name.startsWith('mcp__')) return blocked('MCP write operations are', 'make changes');
  return blocked(`${name} is`, 'use this tool');
}

/**
 * Leaving out one argument is enough here, so the text suggests no other mode.
 */
export function explainIsolation({ displayName }: Rules): string {
  return `A sub-agent with a copy of the repository is blocked in ${displayName}. Leave "isolation" out.`;
}

export function explainApiCall({ method, path }: ApiCall, rules: Rules): string {
  return `API ${method} ${path} is blocked in ${rules.displayName}. ${switchMode('make changes', rules)}`;
}

export function explainMissingCommand(rules: Rules): string {
  return `Bash command is missing or invalid. ${switchMode('run it', rules)}`;
}

/** Explains why a call is refused, and suggests an alternative. */
export function explainGuardedRead(read: GuardedRead): string {
  const { kind, words } = read;
  // There is no default case, so under strict checks the compiler reports a new kind that has no
  // text.
  switch (kind) {
    case 'keys':
      return [
        `Blocked in Explore mode: \`${words}\` could read keys of the user.`,
        'Name the files that you need plainly, or search in a folder that does not contain it, such as the project.',
      ].join(' ');
    case 'project keys': {
      const name = basename(read.file);
      // For `.env.local` the suggested pattern is `.env*`, because a search that leaves out only
      // this file would still read `.env.production`. Other names stay as they are.
      const names = name.startsWith('.env') ? '.env*' : name;
      return [
        `Blocked in Explore mode: \`${words}\` would read \`${normalize(read.file)}\`, which may hold keys. Ask mode can read it.`,
        `To search without such files, use the glob \`!${names}\`; in grep and diff \`--exclude='${names}'\`, in find \`-not -name '${names}'\`.`,
      ].join(' ');
    }
    case 'environment':
      // The second text needs plain quotes: `${NAME:+set}` is meant for the shell, which prints
      // "set" for a non-empty variable and not its value.
      return [
        `Blocked in Explore mode: \`${words}\` could show keys in environment variables. Ask mode can show them.`,
        'Name harmless ones, as in `printenv PATH NODE_ENV`. Whether one is set, `echo ${NAME:+set}` tells.',
      ].join(' ');
  }
}

/** `what` is the tool or command that wanted to write to the target. */
export function explainWrite(what: string, target: string, rules: Rules, session: SessionContext): string {
  const { plansFolderPath, dataFolderPath } = session;
  // A refused target inside the session's folders can only have the wrong kind of file, so the
  // hint then explains the kinds instead of the path.
  const isWrongKind = isInSession(target, session);
  const hint = isWrongKind
    ? 'Hint: These folders take documents and data (such as .md, .csv, .json, .yaml, .html), no code, settings or hidden files.'
    : getPathHint(target, plansFolderPath);
  return [
    `${what} blocked (Explore mode) - ${isWrongKind ? 'not a document or data file' : 'target not in allowed folders'}:`,
    '',
    `  Target: ${target}`,
    `  Plans:  ${plansFolderPath}`,
    `  Data:   ${dataFolderPath}`,
    ...(hint ? ['', hint] : []),
    '',
    'Allowed paths in Explore mode:',
    `• For plans, write to: ${plansFolderPath}`,
    `• For data output, write to: ${dataFolderPath}`,
    `• Or ask the user to switch to Ask or Auto mode (${rules.shortcutHint}) to enable writes anywhere`,
  ].join('\n');
}

/**
 * `purpose` follows "to" and gets the full stop here, so it must be a bare verb phrase such as
 * "make changes".
 */
function switchMode(purpose: string, { shortcutHint }: Rules): string {
  return `Switch to Ask or Allow All mode (${shortcutHint}) to ${purpose}.`;
}
