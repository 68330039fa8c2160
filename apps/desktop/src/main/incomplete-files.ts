import { join, relative } from 'node:path';
import type { Workspace } from '@zorva-agent/core';
import {
  agentExists,
  getAgentPath,
  getAgentsDir,
  getGoalsPath,
  loadAgent,
  loadGoals,
} from '@zorva-agent/shared/agents';
import { getConfigPath, loadStoredConfig } from '@zorva-agent/shared/config';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { validateHooks } from '@zorva-agent/shared/hooks';
import { LABEL_CONFIG_FILE } from '@zorva-agent/shared/labels';
import { loadLabelConfig } from '@zorva-agent/shared/labels/storage';
import {
  getDefaultPermissionsPath,
  validateDefaultPermissions,
  validateWorkspacePermissions,
} from '@zorva-agent/shared/permissions';
import { listSkillSlugs, loadSkill, skillExists } from '@zorva-agent/shared/skills';
import { loadStatusConfig, STATUS_CONFIG_FILE } from '@zorva-agent/shared/statuses';
import { normalizePath, tryListFolders } from '@zorva-agent/shared/utils';
import { isIncomplete } from '@zorva-agent/shared/validation';
import { listViews, VIEWS_FILE } from '@zorva-agent/shared/views/storage';
import { isValidWorkspace, loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import type { IncompleteFile } from '../shared/records.ts';

/**
 * Returns the files in which the user has written something that the application cannot read and therefore leaves out.
 * Sources are not included, because each source shows its own fault.
 */
export function findIncompleteFiles({ id, rootPath }: Workspace): IncompleteFile[] {
  const inWorkspace = [
    ...(isValidWorkspace(rootPath) && !loadWorkspaceConfig(rootPath) ? ['config.json'] : []),
    ...(isIncomplete(loadStatusConfig(rootPath)) ? [STATUS_CONFIG_FILE] : []),
    ...(isIncomplete(loadLabelConfig(rootPath)) ? [LABEL_CONFIG_FILE] : []),
    ...(isIncomplete(listViews(rootPath)) ? [VIEWS_FILE] : []),
    ...(validateHooks(rootPath).valid ? [] : ['hooks.json']),
    ...(validateWorkspacePermissions(rootPath).valid ? [] : ['permissions.json']),
    ...listSkillSlugs(rootPath)
      .filter((slug) => skillExists(rootPath, slug) && !loadSkill(rootPath, slug))
      .map((slug) => `skills/${slug}/SKILL.md`),
  ];
  const ofAgents = tryListFolders(getAgentsDir(id)).flatMap((slug) => {
    const agent = agentExists(id, slug) ? (loadAgent(id, slug) ?? 'damaged') : null;
    return [
      agent === 'damaged' || isIncomplete(agent) ? getAgentPath(id, slug) : null,
      isIncomplete(loadGoals(id, slug)) ? getGoalsPath(id, slug) : null,
    ].filter((path) => path !== null);
  });
  const ofApplication = [
    ...(isIncomplete(loadStoredConfig()?.llmConnections) ? [getConfigPath()] : []),
    ...(validateDefaultPermissions().valid ? [] : [getDefaultPermissionsPath()]),
  ];
  return [
    ...inWorkspace.map((name) => ({ name, path: join(rootPath, name) })),
    ...[...ofAgents, ...ofApplication].map((path) => ({ name: normalizePath(relative(CONFIG_DIR, path)), path })),
  ];
}
