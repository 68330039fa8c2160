import type { ContentBadge } from '@zorva-agent/core';
import { t } from '@/i18n/index.ts';
import { EDIT_INSTRUCTIONS, type EditContextKey } from './edit-instructions.ts';

export type { EditContextKey };

export interface EditContext {
  label: string;
  /** The file or folder to be edited. */
  filePath: string;
  /** The instructions for the agent. */
  context?: string;
}

/** A button that opens the file in the system's editor, for users who want to edit it themselves. */
export interface SecondaryAction {
  label: string;
  filePath: string;
}

export interface EditConfig {
  context: EditContext;
  example: string;
  overridePlaceholder?: string;
  model?: string;
  systemPromptPreset?: 'default' | 'mini';
  /** Set if the agent works inside the popover. Otherwise, it works in a new session that the window opens. */
  inlineExecution?: boolean;
  secondaryAction?: SecondaryAction;
}

export interface EditPromptResult {
  prompt: string;
  badges: ContentBadge[];
}

/**
 * `file` is the path of the file below the `location` that `getEditConfig` receives. If `model` is set, a small agent
 * with that model makes the edit in the popover.
 */
type Row = [label: string, file: string, model: 'haiku' | 'sonnet' | null, example: string, placeholder?: string];

// prettier-ignore
const EDIT_CONFIGS: Record<EditContextKey, Row> = {
  'workspace-permissions': ['Permission Settings', '/permissions.json', 'sonnet', "Allow running 'make build' in Explore mode"],
  'default-permissions': ['Default Permissions', '', 'sonnet', 'Allow git fetch command'],
  'skill-instructions': ['Skill Instructions', '/SKILL.md', 'haiku', 'Add error handling guidelines'],
  'skill-metadata': ['Skill Metadata', '/SKILL.md', 'haiku', 'Update the skill description'],
  'source-guide': ['Source Documentation', '/guide.md', 'haiku', 'Add rate limit documentation'],
  'source-config': ['Source Configuration', '/config.json', 'sonnet', 'Update the display name'],
  'source-permissions': ['Source Permissions', '/permissions.json', 'sonnet', 'Allow list operations in Explore mode'],
  'source-tool-permissions': ['Tool Permissions', '/permissions.json', 'sonnet', 'Only allow read operations (list, get, search)'],
  'preferences-notes': ['Preferences Notes', '', 'haiku', 'Add coding style preferences'],
  'add-source': ['Add Source', '/sources/', null, 'Connect to my Zorva space', 'What would you like to connect?'],
  'add-source-api': ['Add API', '/sources/', null, 'Connect to the OpenAI API', 'What API would you like to connect?'],
  'add-source-mcp': ['Add MCP Server', '/sources/', null, 'Connect to Linear', 'What MCP server would you like to connect?'],
  'add-source-local': ['Add Local Folder', '/sources/', null, 'Connect to my Obsidian vault', 'What folder would you like to connect?'],
  'add-skill': ['Add Skill', '/skills/', null, 'Review PRs following our code standards', 'What should I learn to do?'],
  'edit-statuses': ['Status Configuration', '/statuses/config.json', 'haiku', 'Add a "Blocked" status'],
  'edit-labels': ['Label Configuration', '/labels/config.json', 'haiku', 'Add a "Bug" label with red color'],
  'edit-auto-rules': ['Auto-Apply Rules', '/labels/config.json', 'haiku', 'Add a rule to detect GitHub issue URLs'],
  'add-label': ['Add Label', '/labels/config.json', 'haiku', 'A red "Bug" label', 'What label would you like to create?'],
  'edit-views': ['Views Configuration', '/views.json', 'haiku', 'Add a "Stale" view for sessions inactive > 7 days'],
  'edit-tool-icons': ['Tool Icons', '', 'haiku', 'Add an icon for my custom CLI tool "deploy"'],
};

/**
 * `location` is the folder of the workspace, skill or source. For a file that exists only once, such as the default
 * permissions, it is the path of the file itself.
 */
export function getEditConfig(key: EditContextKey, location: string): EditConfig {
  if (!Object.hasOwn(EDIT_CONFIGS, key)) {
    throw new Error(`Unknown edit context key: ${key}. Add it to EDIT_CONFIGS in EditPopover`);
  }
  const [label, file, model, example, overridePlaceholder] = EDIT_CONFIGS[key];
  const filePath = location + file;
  const secondaryAction = {
    label: key === 'add-label' ? 'Edit File' : t((texts) => texts.appearance.editFile),
    filePath,
  };
  return {
    context: { label, filePath, context: EDIT_INSTRUCTIONS[key] },
    example,
    overridePlaceholder,
    ...(!file.endsWith('/') && { secondaryAction }),
    ...(model && { model, systemPromptPreset: 'mini', inlineExecution: true }),
  };
}

/** Creates the message for the agent, with a badge that hides the instructions from the user. */
export function buildEditPrompt({ label, filePath, context }: EditContext, userInstructions: string): EditPromptResult {
  const instructions = context ? `<context>${context}</context>\n` : '';
  const block = `<edit_request>\n<label>${label}</label>\n<file>${filePath}</file>\n${instructions}</edit_request>\n\n`;
  return {
    prompt: block + userInstructions,
    badges: [{ type: 'context', label, rawText: block, start: 0, end: block.length, collapsedLabel: label }],
  };
}
