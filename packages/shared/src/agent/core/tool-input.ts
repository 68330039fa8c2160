import type { Workspace } from '@zorva-agent/core';
import { paths, toSkillName } from '../../utils/index.ts';
import { leaveOutProjectKeys, toToolCall } from '../gate/index.ts';
import { stripToolMetadata } from '../interceptor/labels.ts';
import { slugOfSkill } from '../interceptor/skill-names.ts';
import { validateConfigWrite } from './config-write.ts';

type Input = Record<string, unknown>;

interface ToolInputContext {
  workspace: Pick<Workspace, 'rootPath'>;
  /** The skills that the agent may use. Empty or absent means all. */
  skillSlugs?: string[];
  /** The runtime's current folder. Relative paths start there. */
  cwd: string;
  /** Set in Explore mode, in which searches must skip the files that contain a project's keys. */
  isExplore?: boolean;
}

export type PreparedInput =
  /** `updatedInput` replaces the model's input. It is absent when nothing has to change. */
  { kind: 'ready'; updatedInput?: Input } | { kind: 'refuse'; reason: string };

/** Checks and adjusts the input of a tool call before the permission manager judges it. Used for every runtime. */
export function prepareToolInput(toolName: string, toolInput: unknown, context: ToolInputContext): PreparedInput {
  const { name, input } = toToolCall(toolName, toolInput);
  const expanded = expandToolPaths(name, input);
  const reason =
    name === 'Skill'
      ? objectToSkill(input, context)
      : validateConfigWrite({ name, input: expanded }, context.workspace.rootPath, context.cwd);
  if (reason) return { kind: 'refuse', reason };
  const searched = context.isExplore ? leaveOutProjectKeys({ name, input: expanded }, context.cwd) : expanded;
  const updatedInput = stripToolMetadata(searched);
  // The functions above return the same object when they have nothing to change, so this comparison shows whether the
  // input has changed.
  return updatedInput === input ? { kind: 'ready' } : { kind: 'ready', updatedInput };
}

const FILE_PATH_TOOLS = ['Read', 'Write', 'Edit', 'MultiEdit', 'Glob', 'Grep', 'NotebookEdit'];
const PATH_FIELDS = ['file_path', 'notebook_path', 'path'];

function expandToolPaths(toolName: string, input: Input): Input {
  if (!FILE_PATH_TOOLS.includes(toolName)) return input;
  const expanded = Object.entries(input).flatMap(([field, value]) => {
    if (!PATH_FIELDS.includes(field) || typeof value !== 'string') return [];
    // The Claude runtime trims paths, so the check must use the trimmed path too.
    const path = paths.expandTilde(value.trim());
    return path === value ? [] : [[field, path]];
  });
  return expanded.length > 0 ? { ...input, ...Object.fromEntries(expanded) } : input;
}

function objectToSkill(input: Input, { skillSlugs = [] }: ToolInputContext): string | null {
  if (skillSlugs.length === 0 || skillSlugs.map(toSkillName).includes(slugOfSkill(input))) return null;
  return `This skill is not assigned to you. Your skills: ${skillSlugs.join(', ')}`;
}
