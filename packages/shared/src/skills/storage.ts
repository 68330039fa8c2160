import { existsSync, readFileSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LoadedSkill, SkillMetadata, SkillOrigin } from '@zorva-agent/core';
import { downloadIcon, findIconFile, needsIconDownload } from '../icons/index.ts';
import {
  atomicWriteFileSync,
  createLogger,
  ensureFolder,
  isEntryName,
  isFolder,
  tryListFolders,
} from '../utils/index.ts';
import { getWorkspaceSkillsPath } from '../workspaces/index.ts';
import { isValidSkillSlug } from './names.ts';
import { formatSkillFile, parseSkillFile } from './skill-file.ts';

const log = createLogger('skills');

// A skill is a folder with an instruction file. People and agents edit it: each call reads it again. None fails.

export const GLOBAL_AGENT_SKILLS_DIR = join(homedir(), '.agents', 'skills');

/** Relative to the project's folder. */
export const PROJECT_AGENT_SKILLS_DIR = '.agents/skills';

const SKILL_FILE = 'SKILL.md';

export interface NewSkill extends Pick<SkillMetadata, 'name' | 'description' | 'icon'> {
  /** The instructions. */
  content: string;
}

/** The skills of every origin, each slug once. */
export function loadAllSkills(workspaceRoot: string, projectRoot?: string): LoadedSkill[] {
  const skills = skillFolders(workspaceRoot, projectRoot).flatMap(([folder, origin]) =>
    loadSkillsFromDir(folder, origin),
  );
  return [...new Map(skills.map((skill) => [skill.slug, skill])).values()];
}

/** The skill that `loadAllSkills` has for the slug. */
export function loadSkillBySlug(workspaceRoot: string, slug: string, projectRoot?: string): LoadedSkill | null {
  for (const [folder, origin] of skillFolders(workspaceRoot, projectRoot).reverse()) {
    const skill = loadSkillFromDir(folder, slug, origin);
    if (skill) return skill;
  }
  return null;
}

export function loadWorkspaceSkills(workspaceRoot: string): LoadedSkill[] {
  return loadSkillsFromDir(getWorkspaceSkillsPath(workspaceRoot), 'workspace');
}

export function loadSkill(workspaceRoot: string, slug: string): LoadedSkill | null {
  return loadSkillFromDir(getWorkspaceSkillsPath(workspaceRoot), slug, 'workspace');
}

/** The workspace's skill folders that have an instruction file, also a faulty one. */
export function listSkillSlugs(workspaceRoot: string): string[] {
  return listSlugs(getWorkspaceSkillsPath(workspaceRoot));
}

export function skillExists(workspaceRoot: string, slug: string): boolean {
  return isEntryName(slug) && existsSync(join(getWorkspaceSkillsPath(workspaceRoot), slug, SKILL_FILE));
}

export function loadSkillsFromDir(folder: string, origin: SkillOrigin): LoadedSkill[] {
  return listSlugs(folder).flatMap((slug) => loadSkillFromDir(folder, slug, origin) ?? []);
}

export function loadSkillFromDir(folder: string, slug: string, origin: SkillOrigin): LoadedSkill | null {
  if (!isEntryName(slug)) return null;
  const path = join(folder, slug);
  try {
    const file = join(path, SKILL_FILE);
    // In a cloned project it may be a link to a device, which never ends.
    const skill = statSync(file).isFile() ? parseSkillFile(readFileSync(file, 'utf8')) : null;
    return (
      skill && {
        slug,
        metadata: skill.metadata,
        content: skill.body,
        iconPath: findIconFile(path),
        path,
        source: origin,
      }
    );
  } catch {
    // Missing, or not readable: no skill.
    return null;
  }
}

/** Makes a skill of the workspace. Null when the slug is not allowed or taken, or the name or description is empty. */
export function createSkill(
  workspaceRoot: string,
  slug: string,
  { content, ...metadata }: NewSkill,
): LoadedSkill | null {
  const path = join(getWorkspaceSkillsPath(workspaceRoot), slug);
  const text = formatSkillFile(metadata, content);
  if (!isValidSkillSlug(slug) || existsSync(path) || !parseSkillFile(text)) return null;
  try {
    ensureFolder(getWorkspaceSkillsPath(workspaceRoot));
    ensureFolder(path);
    atomicWriteFileSync(join(path, SKILL_FILE), text);
  } catch (error) {
    log.debug(`Cannot write ${path}:`, error);
    // Empty, the folder would keep the slug from being used.
    deleteSkill(workspaceRoot, slug);
    return null;
  }
  return loadSkill(workspaceRoot, slug);
}

/** Removes a skill of the workspace with everything in its folder. Returns whether it did. */
export function deleteSkill(workspaceRoot: string, slug: string): boolean {
  if (!isEntryName(slug)) return false;
  const path = join(getWorkspaceSkillsPath(workspaceRoot), slug);
  if (!isFolder(path)) return false;
  try {
    rmSync(path, { recursive: true });
    return true;
  } catch (error) {
    log.debug(`Cannot delete ${path}:`, error);
    return false;
  }
}

export function getSkillIconPath(workspaceRoot: string, slug: string): string | null {
  return (isEntryName(slug) && findIconFile(join(getWorkspaceSkillsPath(workspaceRoot), slug))) || null;
}

/** Returns the file, or null when that failed. */
export function downloadSkillIcon(skillPath: string, url: string): Promise<string | null> {
  return downloadIcon(skillPath, url, 'skills');
}

/** Whether the skill names an image that is not in its folder yet. */
export function skillNeedsIconDownload({ metadata, iconPath }: LoadedSkill): boolean {
  return needsIconDownload(metadata.icon, iconPath);
}

/** The one that wins comes last. */
function skillFolders(workspaceRoot: string, projectRoot?: string): [folder: string, origin: SkillOrigin][] {
  const folders: [string, SkillOrigin][] = [
    [GLOBAL_AGENT_SKILLS_DIR, 'global'],
    [getWorkspaceSkillsPath(workspaceRoot), 'workspace'],
  ];
  if (projectRoot) folders.push([join(projectRoot, PROJECT_AGENT_SKILLS_DIR), 'project']);
  return folders;
}

function listSlugs(folder: string): string[] {
  return tryListFolders(folder).filter((slug) => existsSync(join(folder, slug, SKILL_FILE)));
}
