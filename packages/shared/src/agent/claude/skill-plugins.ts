import { readlinkSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { SdkPluginConfig } from '@anthropic-ai/claude-agent-sdk';
import type { Workspace } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { AGENTS_PLUGIN_NAME } from '../../mentions/index.ts';
import { GLOBAL_AGENT_SKILLS_DIR, PROJECT_AGENT_SKILLS_DIR } from '../../skills/index.ts';
import { createLogger, ensureFolder, isFolder, writeJsonFileSync } from '../../utils/index.ts';
import {
  ensurePluginManifest,
  extractWorkspaceSlug,
  getWorkspaceSkillsPath,
  readPluginName,
} from '../../workspaces/index.ts';
import type { ToolInputContext } from '../core/tool-input.ts';

const log = createLogger('claude');

/** Without a manifest the plugin is named after the workspace's folder, and the runtime refuses a name with a blank. */
export function nameWorkspacePlugin({ rootPath, name }: Workspace): void {
  try {
    if (isFolder(getWorkspaceSkillsPath(rootPath))) ensurePluginManifest(rootPath, name);
  } catch (error) {
    log.debug(`The workspace's skills go by the name of its folder: ${reasonOf(error)}`);
  }
}

/**
 * The skills of the project, the workspace and the user, as the runtime takes them. It loads a folder as a plugin with
 * all that is in it, also servers and hooks, which it starts: so each plugin is a folder of our own, with nothing but a
 * link to the skills.
 */
export function linkSkillPlugins(sessionDir: string, context: Omit<ToolInputContext, 'cwd'>): SdkPluginConfig[] {
  const { workspace, workingDirectory } = context;
  const plugins = [
    // The first skill of a name wins.
    ...(workingDirectory
      ? [{ folder: 'project', name: AGENTS_PLUGIN_NAME, skills: join(workingDirectory, PROJECT_AGENT_SKILLS_DIR) }]
      : []),
    {
      folder: 'workspace',
      name: extractWorkspaceSlug(workspace.rootPath, workspace.id),
      skills: getWorkspaceSkillsPath(workspace.rootPath),
    },
    { folder: 'user', name: AGENTS_PLUGIN_NAME, skills: GLOBAL_AGENT_SKILLS_DIR },
  ];
  const root = ensureFolder(join(sessionDir, '.plugins'));
  return plugins
    .filter(({ skills }) => isFolder(skills))
    .map(({ folder, name, skills }) => {
      const path = ensureFolder(join(root, folder));
      if (readPluginName(path) !== name) {
        writeJsonFileSync(join(path, '.claude-plugin', 'plugin.json'), { name, version: '1.0.0' });
      }
      link(join(path, 'skills'), skills);
      return { type: 'local', path };
    });
}

function link(path: string, target: string): void {
  if (readLink(path) === target) return;
  if (readLink(path) !== null) unlinkSync(path);
  symlinkSync(target, path, 'junction');
}

function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null; // not there yet
  }
}
