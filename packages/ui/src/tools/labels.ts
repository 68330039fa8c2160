import { cutToLine } from '@zorva-agent/core/utils';
import { fieldsIn, stringifyJson, textIn } from '../lib/json.ts';
import type { ActivityItem } from './activity.ts';
import { readToolCall } from './tool-call.ts';

interface ToolLabel {
  name: string;
  /** An image's address or an emoji. */
  icon?: string;
}

const SERVER_PREFIX = /^mcp__.+?__/;
const UNSUMMARIZED_KEYS = ['_intent', '_command', 'description'];

export function getToolDisplayName(toolName: string): string {
  const name = toolName.replace(SERVER_PREFIX, '');
  return name === 'TodoWrite' ? 'Todo List Updated' : name;
}

export function getToolDisplayLabel(activity: ActivityItem): ToolLabel {
  const { toolName = '', displayName, toolDisplayMeta: meta } = activity;
  if (meta) {
    const icon = meta.iconDataUrl;
    if (meta.category === 'source' && SERVER_PREFIX.test(toolName)) {
      return { icon, name: `${meta.displayName}: ${toolName.replace(SERVER_PREFIX, '')}` };
    }
    if (toolName === 'Bash' && displayName) return { icon, name: commandLabel(meta.displayName, displayName) };
    return { icon, name: (meta.category === 'native' && displayName) || meta.displayName };
  }
  const call = readToolCall(activity);
  if (call.kind === 'skill' && call.skill) return { name: call.skill.replace(/^[^:]+:/, '') };
  return { name: displayName || getToolDisplayName(toolName) || 'Processing' };
}

/** The purpose of a call, in the model's words. */
export function getToolIntent({ intent, toolInput }: ActivityItem): string {
  return cutToLine(intent || (textIn(toolInput?.description) ?? ''));
}

/**
 * Returns a short text that says what a tool call works on, such as "src/cart.ts" for an edit or "npm test" for a
 * command.
 */
export function formatToolInputSummary(
  toolInput: ActivityItem['toolInput'],
  toolName?: string,
  sessionFolderPath?: string,
): string {
  const call = readToolCall({ toolName, toolInput });
  if (call.kind === 'llm' || call.kind === 'todos') return '';
  if (call.kind === 'patch') return call.files.map(({ path = '' }) => relativePath(path, sessionFolderPath)).join(', ');
  if (call.kind === 'edit' || call.kind === 'write') return relativePath(call.path ?? '', sessionFolderPath);
  // Shows only the command itself. Its folder or time limit would look like another argument: "rm -rf build /home/ann".
  if (call.kind === 'command') return summarize(call.command);
  // The description of such a call says in words what its SQL does.
  if (toolName === 'sql' && textIn(toolInput?.description)) return '';
  return Object.entries(fieldsIn(toolInput))
    .filter(([key, value]) => value !== undefined && value !== null && !UNSUMMARIZED_KEYS.includes(key))
    .slice(0, 2)
    .map(([, value]) => summarize(value))
    .join(' ');
}

function summarize(value: unknown): string {
  return cutToLine(textIn(value)?.replace(/\s+/g, ' ').trim() ?? stringifyJson(value));
}

/** Combines "Git" and "Git Status" into "Git: Status". */
function commandLabel(program: string, action: string): string {
  const repeatsProgram = action.toLowerCase().startsWith(`${program.toLowerCase()} `);
  const rest = repeatsProgram ? action.slice(program.length).trim() : action;
  return program.toLowerCase() === 'terminal' ? rest : `${program}: ${rest}`;
}

function relativePath(path: string, sessionFolderPath?: string): string {
  if (!sessionFolderPath) return path;
  const file = path.replaceAll('\\', '/');
  const session = sessionFolderPath.replaceAll('\\', '/');
  const folder = [session, session.replace(/\/sessions\/[^/]+$/, '')].find((each) => file.startsWith(`${each}/`));
  return folder ? file.slice(folder.length + 1) : path;
}
