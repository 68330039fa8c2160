import { resolve } from 'node:path';
import { readApiCall } from './api-calls.ts';
import { parseMcpName, type SessionContext, type ToolCall } from './tool-call.ts';
import { mayWriteInSession } from './write-access.ts';

/**
 * Tools of the Claude runtime that the model must not get, because they run later, in another folder or without the
 * permission hook. The agent lists them in the runtime's options.
 */
export const DISALLOWED_TOOLS: readonly string[] = [
  'CronCreate',
  'CronDelete',
  'EnterWorktree',
  'ExitWorktree',
  'Monitor',
  'ScheduleWakeup',
];

const READING_TOOLS = ['Glob', 'Grep', 'LSP', 'Read', 'WebFetch', 'WebSearch'];

/** Other tools of the agent runtimes that change nothing. */
const CONVERSATION_TOOLS = [
  // Sub-agents, whose own calls are judged separately
  'Task TaskOutput TaskStop list_agents read_agent write_agent',
  'spawn_agent send_input resume_agent wait_agent close_agent send_message followup_task interrupt_agent',
  // Questions, plans and notes
  'AskUserQuestion ask_user request_user_input EnterPlanMode ExitPlanMode SubmitPlan',
  'TodoWrite update_plan create_goal get_goal update_goal sql',
  // Lists and searches, and tools that read from a running command or stop it
  'CronList ListMcpResourcesTool ReadMcpResourceTool Skill fetch_copilot_cli_documentation rg semantic_code_search',
  'tool_search view_image web_search list_bash read_bash stop_bash list_powershell read_powershell stop_powershell',
  'list_mcp_resources list_mcp_resource_templates read_mcp_resource',
].flatMap((names) => names.split(' '));

const HARMLESS_TOOLS = new Set([...READING_TOOLS, ...CONVERSATION_TOOLS].map((name) => name.toLowerCase()));

const PREFERENCES_TOOL = 'mcp__preferences__update_user_preferences';
const MOST_WORDS = 5;
/** Letters, digits and the signs in names such as "St. John's", "Asia/Ho_Chi_Minh" or "UTC+9:00". */
const NAME = /^(?:[\p{L}\p{M}\p{N} \u3000'’,・·/_+()-]|(?<!\p{L}{4})\.|(?<=\d):(?=\d))*$/u;
const words = new Intl.Segmenter(undefined, { granularity: 'word' });

/**
 * Checks whether a call changes nothing, so that it may run without a permission rule. Returns false for unknown tools.
 */
export function isHarmless(call: ToolCall, session: SessionContext): boolean {
  const { name, input } = call;
  const { server, tool } = parseMcpName(name) ?? {};
  // With `isolation`, a sub-agent creates a copy of the repository, which is a change.
  if (!server || !tool) return HARMLESS_TOOLS.has(name.toLowerCase()) && !input.isolation;

  const apiCall = readApiCall(call, session.workspaceRootPath);
  if (apiCall) return apiCall.isReading;
  if (server === 'zorva-agents-docs') return true;
  if (server === 'preferences') return isPlainPreference(call);
  if (server === 'session') return session.harmlessSessionTools?.includes(tool) || isConfinedScript(call, session);
  return READING_TOOLS.includes(tool);
}

/**
 * Checks for a tool whose input decides what it does, such as a script. The answer "always allow" covers no later call
 * of such a tool.
 */
export function asksEachTime(call: ToolCall): boolean {
  return isScript(call) || call.name === PREFERENCES_TOOL;
}

/**
 * Checks for a text that would be part of every later session's prompt, where it could be a stranger's instructions. The
 * user must see it first in every mode.
 */
export function changesPrompts(call: ToolCall): boolean {
  return call.name === PREFERENCES_TOOL && !isPlainPreference(call);
}

/** Allows only what can be a name, a place, a language or a time zone. */
function isPlainPreference({ name, input: { notes, ...facts } }: ToolCall): boolean {
  return name === PREFERENCES_TOOL && !notes && Object.values(facts).every(isName);
}

function isName(value: unknown): boolean {
  if (typeof value !== 'string' || !NAME.test(value)) return false;
  // Foreign names in katakana are in no dictionary, so the segmenter would find several words in one of them.
  const segments = [...words.segment(value.replace(/\p{Script=Katakana}[\p{Script=Katakana}ー]*/gu, 'ア'))];
  return segments.filter(({ isWordLike }) => isWordLike).length <= MOST_WORDS;
}

export function isScript({ name }: ToolCall): boolean {
  return name === 'mcp__session__transform_data';
}

/** Checks for a script that can write nothing but its output file. Only Node can limit a script in this way. */
function isConfinedScript(call: ToolCall, session: SessionContext): boolean {
  const { language, outputFile } = call.input;
  return (
    isScript(call) &&
    language === 'node' &&
    typeof outputFile === 'string' &&
    mayWriteInSession(resolve(session.dataFolderPath, outputFile), session)
  );
}
