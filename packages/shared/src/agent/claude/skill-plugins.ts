import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { SdkPluginConfig } from '@anthropic-ai/claude-agent-sdk';
import type { LoadedSkill, Workspace } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { AGENTS_PLUGIN_NAME } from '../../mentions/index.ts';
import { createLogger, ensureFolder, isFolder, toSkillName, writeJsonFileSync } from '../../utils/index.ts';
import { ensurePluginManifest, extractWorkspaceSlug, getWorkspaceSkillsPath } from '../../workspaces/index.ts';
import { saveSkillNames } from '../interceptor/index.ts';

const log = createLogger('claude');

/**
 * The runtime loads the workspace's skills as a plugin. This function writes a manifest with the plugin's name. Without
 * it, the runtime would use the name of the workspace's folder, and refuse a name with a space.
 */
export function nameWorkspacePlugin({ rootPath, name }: Workspace): void {
  try {
    if (isFolder(getWorkspaceSkillsPath(rootPath))) ensurePluginManifest(rootPath, name);
  } catch (error) {
    log.debug(`The workspace's skills go by the name of its folder: ${reasonOf(error)}`);
  }
}

/**
 * Returns the skills of the project, the workspace and the user as plugins of the runtime. Each plugin is a new folder
 * that contains only links to the skills, because the runtime would also start the servers and hooks that it finds in a
 * plugin's folder.
 */
export function linkSkillPlugins(sessionDir: string, workspace: Workspace, skills: LoadedSkill[]): SdkPluginConfig[] {
  const root = join(sessionDir, '.plugins');
  rmSync(root, { recursive: true, force: true }); // removes only the links, not the skills
  const plugins = {
    project: AGENTS_PLUGIN_NAME,
    workspace: extractWorkspaceSlug(workspace.rootPath, workspace.id),
    global: AGENTS_PLUGIN_NAME,
  };
  const names = skills.map(({ slug, source }) => [slug, `${plugins[source]}:${toSkillName(slug)}`] as const);
  saveSkillNames(sessionDir, new Map(names));
  return [...new Set(skills.map(({ source }) => source))].map((origin) => {
    const path = ensureFolder(join(root, origin));
    writeJsonFileSync(join(path, '.claude-plugin', 'plugin.json'), { name: plugins[origin], version: '1.0.0' });
    const folder = ensureFolder(join(path, 'skills'));
    for (const { slug, path: skill, source } of skills)
      if (source === origin) symlinkSync(skill, join(folder, toSkillName(slug)), 'junction');
    return { type: 'local', path };
  });
}
