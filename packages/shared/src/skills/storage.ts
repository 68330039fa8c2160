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

// A skill is a folder with an instruction file. Every function reads the file again, because people and agents edit it.
// None of the functions throws.

export const GLOBAL_AGENT_SKILLS_DIR = join(homedir(), '.agents', 'skills');

/** Relative to the project's folder. */
export const PROJECT_AGENT_SKILLS_DIR = '.agents/skills';

const SKILL_FILE = 'SKILL.md';

interface NewSkill extends Pick<SkillMetadata, 'name' | 'description' | 'icon'> {
  /** The instructions in Markdown. */
  content: string;
}

/**
 * Returns the skills of all folders. If several skills have the same slug, returns the one from the last folder in
 * `skillFolders`.
 */
export function loadAllSkills(workspaceRoot: string, projectRoot?: string): LoadedSkill[] {
  const skills = skillFolders(workspaceRoot, projectRoot).flatMap(([folder, origin]) =>
    loadSkillsFromDir(folder, origin),
  );
  return [...new Map(skills.map((skill) => [skill.slug, skill])).values()];
}

/**
 * Returns the skill with this slug, or null if there is none. If several folders contain it, the last one in
 * `skillFolders` has precedence, as in `loadAllSkills`.
 */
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

/** Returns the slugs of all workspace skills, including those with an invalid instruction file. */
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
    // Reads only regular files. In a cloned project, the file may be a link to a device, and reading a device may never
    // end.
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
    // The file is missing or unreadable.
    return null;
  }
}

/**
 * Creates a skill in the workspace. Returns null if the slug is invalid or already used, or if the name or description
 * is empty.
 */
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
    // Deletes the folder again, so that the slug is free for the next attempt.
    deleteSkill(workspaceRoot, slug);
    return null;
  }
  return loadSkill(workspaceRoot, slug);
}

/** Deletes a skill of the workspace and everything in its folder. Returns whether it was deleted. */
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

/** Returns the path of the downloaded icon, or null if the download failed. */
export function downloadSkillIcon(skillPath: string, url: string): Promise<string | null> {
  return downloadIcon(skillPath, url, 'skills');
}

/** Whether the skill names an image that has not been downloaded to its folder yet. */
export function skillNeedsIconDownload({ metadata, iconPath }: LoadedSkill): boolean {
  return needsIconDownload(metadata.icon, iconPath);
}

/**
 * Returns the folders that contain skills. If several folders have a skill with the same slug, the one in the last
 * folder is used.
 */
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
