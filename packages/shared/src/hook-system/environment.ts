import { StringDecoder } from 'node:string_decoder';
import type { AGENT_EVENTS } from '../hooks/index.ts';
import { timeOf, type AppEvent, type EventPayload } from './events.ts';

// Builds the environment variables that describe an event to a hook. Values are never inserted into the command's text,
// because the shell could run them as code.

export type Variables = Record<string, string>;
type AgentEvent = (typeof AGENT_EVENTS)[number];

/** Linux starts no program that has a variable above 128 KB. */
const MAX_VALUE_BYTES = 100_000;

type Field = [variable: string, field: string, write?: (text: string) => string];

const TOOL: Field[] = [
  ['TOOL_NAME', 'tool_name'],
  ['TOOL_INPUT', 'tool_input', sanitizeForShell],
];
const TOOL_WITH_RESPONSE: Field[] = [...TOOL, ['TOOL_RESPONSE', 'tool_response', sanitizeForShell]];
const SUBAGENT: Field[] = [
  ['AGENT_ID', 'agent_id'],
  ['AGENT_TYPE', 'agent_type'],
];

const AGENT_EVENT_FIELDS: Partial<Record<AgentEvent, Field[]>> = {
  PreToolUse: TOOL_WITH_RESPONSE,
  PostToolUse: TOOL_WITH_RESPONSE,
  PostToolUseFailure: [...TOOL, ['ERROR', 'error', sanitizeForShell]],
  UserPromptSubmit: [['PROMPT', 'prompt', sanitizeForShell]],
  SessionStart: [
    ['SOURCE', 'source'],
    ['MODEL', 'model'],
  ],
  SubagentStart: SUBAGENT,
  SubagentStop: SUBAGENT,
  Notification: [
    ['MESSAGE', 'message', sanitizeForShell],
    ['TITLE', 'title', sanitizeForShell],
  ],
};

export function buildEnvFromPayload(event: AppEvent, payload: EventPayload): Variables {
  const { sessionId, sessionName, workspaceId, timestamp: _, ...own } = payload;
  const metadata = { id: sessionId || undefined, name: sessionName || undefined };
  return toVariables({
    EVENT: event,
    EVENT_DATA: JSON.stringify(payload),
    SESSION_ID: metadata.id,
    SESSION_NAME: metadata.name && sanitizeForShell(metadata.name),
    WORKSPACE_ID: workspaceId,
    SESSION_METADATA: (metadata.id ?? metadata.name) && JSON.stringify(metadata),
    LOCAL_DATE: event === 'SchedulerTick' ? toLocalDate(timeOf(payload)) : undefined,
    ...Object.fromEntries(
      Object.entries(own).map(([key, value]) => [toUpperSnakeCase(key), sanitizeForShell(String(value))]),
    ),
  });
}

export function buildEnvFromSdkInput(event: AgentEvent, input: Record<string, unknown>): Variables {
  const fields = (AGENT_EVENT_FIELDS[event] ?? []).map(([variable, field, write = String]) => {
    const value = input[field];
    return [variable, value ? write(typeof value === 'string' ? value : JSON.stringify(value)) : undefined];
  });
  return toVariables({ EVENT: event, ...Object.fromEntries(fields) });
}

/**
 * Escapes the text in a form that existing scripts may rely on. A script that evaluates the value as a command is still
 * at risk.
 */
export function sanitizeForShell(text: string): string {
  return text
    .replace(/[\\`$"']/g, '\\$&')
    .replaceAll('\n', '\\n')
    .replaceAll('\r', '\\r');
}

/** Replaces the references in a single pass, so that references inside the values are not expanded. */
export function expandEnvVars(text: string, env: NodeJS.ProcessEnv): string {
  return text.replace(/\$\{([^}]+)\}|\$([A-Za-z_]\w*)/g, (_, inBraces: string | undefined, bare: string) => {
    const name = inBraces ?? bare;
    return Object.hasOwn(env, name) ? (env[name] ?? '') : '';
  });
}

function toVariables(values: Record<string, string | undefined>): Variables {
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) =>
      value === undefined ? [] : [[`ZORVA_${name}`, cutToLimit(value)]],
    ),
  );
}

/** Cuts the value at the limit. The decoder drops a character that the cut has split. */
function cutToLimit(value: string): string {
  return new StringDecoder().write(Buffer.from(value.replaceAll('\0', '')).subarray(0, MAX_VALUE_BYTES));
}

function toUpperSnakeCase(key: string): string {
  return key.replace(/[A-Z]/g, '_$&').toUpperCase();
}

function toLocalDate(time: Date): string {
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}
