import type { ToolDisplayMeta } from '@zorva-agent/core';
import { inProcessTools } from '@zorva-agent/session-tools-core';
import { loadAllSkills } from '@zorva-agent/shared/skills';
import { findSourceIcon, loadConfigByTool } from '@zorva-agent/shared/sources';
import { encodeIconToDataUrl, getEmojiIcon, getToolIconsDir, resolveToolIcon } from '@zorva-agent/shared/tool-icons';
import { toSkillName } from '@zorva-agent/shared/utils';

/** The names that windows show for the tools of the runtimes and of our own tool servers. */
const NATIVE_TOOL_NAMES = new Map([
  ['Read', 'Read'],
  ['Write', 'Write'],
  ['Edit', 'Edit'],
  ['Bash', 'Terminal'],
  ['Grep', 'Search'],
  ['Glob', 'Find Files'],
  ['Task', 'Agent'],
  ['WebFetch', 'Fetch URL'],
  ['WebSearch', 'Web Search'],
  ['TodoWrite', 'Update Todos'],
  ['NotebookEdit', 'Edit Notebook'],
  ['KillShell', 'Kill Shell'],
  ['TaskOutput', 'Task Output'],
  ['TaskStop', 'Stop Task'],
  // Only in Copilot:
  ['read_bash', 'Task Output'],
  ['read_powershell', 'Task Output'],
  ['stop_bash', 'Kill Shell'],
  ['stop_powershell', 'Kill Shell'],
  ['list_bash', 'List Shells'],
  ['list_powershell', 'List Shells'],
  ['read_agent', 'Agent Output'],
  ['write_agent', 'Message Agent'],
  ['list_agents', 'List Agents'],
  ['sql', 'Session Database'],
  // Only in Codex:
  ['CollabAgent:spawnAgent', 'Agent'],
  ['CollabAgent:sendInput', 'Message Agent'],
  ['CollabAgent:resumeAgent', 'Resume Agent'],
  ['CollabAgent:wait', 'Agent Output'],
  ['CollabAgent:closeAgent', 'Close Agent'],
  ...inProcessTools.map(({ name, displayName }) => [`mcp__session__${name}`, displayName] as const),
  ['mcp__preferences__update_user_preferences', 'Update Preferences'],
  ['mcp__zorva-agents-docs__SearchZorvaAgents', 'Search Docs'],
]);

/** Returns the name and icon of a tool call. If undefined, the tool's own name is shown. */
export function resolveToolDisplayMeta(
  toolName: string,
  toolInput: Record<string, unknown> | undefined,
  workspaceRoot: string,
): ToolDisplayMeta | undefined {
  if (toolName === 'Skill') return describeSkill(toolInput?.skill, workspaceRoot);
  if (toolName === 'Bash' && typeof toolInput?.command === 'string') {
    const tool = resolveToolIcon(toolInput.command, getToolIconsDir());
    if (tool) return { displayName: tool.displayName, iconDataUrl: tool.iconDataUrl, category: 'native' };
  }
  const displayName = NATIVE_TOOL_NAMES.get(toolName);
  return displayName ? { displayName, category: 'native' } : describeSource(toolName, workspaceRoot);
}

/** `reference` is the skill's slug, or "workspace:slug". */
function describeSkill(reference: unknown, workspaceRoot: string): ToolDisplayMeta | undefined {
  const called = typeof reference === 'string' ? toSkillName(reference.slice(reference.lastIndexOf(':') + 1)) : '';
  const skill = loadAllSkills(workspaceRoot).find(({ slug }) => toSkillName(slug) === called);
  if (!skill) return undefined;
  const { name, icon, description } = skill.metadata;
  return { displayName: name, iconDataUrl: iconOf(skill.iconPath, icon), description, category: 'skill' };
}

function describeSource(toolName: string, workspaceRoot: string): ToolDisplayMeta | undefined {
  const source = loadConfigByTool(workspaceRoot, toolName);
  if (!source) return undefined;
  const { name, slug, icon, tagline } = source;
  const iconDataUrl = iconOf(findSourceIcon(workspaceRoot, slug), icon);
  return { displayName: name, iconDataUrl, description: tagline, category: 'source' };
}

function iconOf(file: string | undefined, configured: string | undefined): string | undefined {
  return file ? encodeIconToDataUrl(file) : getEmojiIcon(configured);
}
