/*
 * Checks skills and reports what is wrong as errors and warnings, each with a path and often a
 * suggestion, instead of throwing. The checks build on each other: all skills are checked folder
 * by folder, a folder by reading its file and looking for an icon, and a file by its text. The
 * text check can also be used alone, before anything is written.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { DOC_REFS } from '../docs/index.ts';
import { isEntryName, toSlug } from '../utils/index.ts';
import {
  issuesOf,
  joinResults,
  toResult,
  validateFile,
  validateFolders,
  validateValue,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import { getWorkspaceSkillsPath } from '../workspaces/index.ts';
import { splitFrontMatter, type FrontMatterText } from './front-matter.ts';
import { SkillMetadataSchema } from './skill-file.ts';

const ICON_LIBRARIES = 'lucide.dev, heroicons.com or simpleicons.org';

/** Checks a text before it is written as a skill's file. */
export function validateSkillContent(text: string, slug: string): ValidationResult {
  const file = `skills/${slug}/SKILL.md`;
  const { error } = issuesOf(file);
  let parts: FrontMatterText;
  try {
    parts = splitFrontMatter(text);
  } catch (failure) {
    const suggestion = `See ${DOC_REFS.skills} for SKILL.md format reference`;
    // Returns early, because without parsed front matter there are no fields or body to check. A
    // wrong slug is therefore not reported until the YAML is valid.
    return toResult([error('frontmatter', `Invalid YAML frontmatter: ${reasonOf(failure)}`, suggestion)]);
  }
  return joinResults([
    validateSkillSlug(slug),
    validateValue(parts.data, file, SkillMetadataSchema),
    toResult(
      parts.body.trim()
        ? []
        : [
            error(
              'content',
              'Skill content is empty (nothing after frontmatter)',
              'Add instructions after the frontmatter describing what the skill should do',
            ),
          ],
    ),
  ]);
}

/** Checks a skill's file, and whether its folder has an icon. */
export function validateSkill(workspaceRoot: string, slug: string): ValidationResult {
  const folder = join(getWorkspaceSkillsPath(workspaceRoot), slug);
  // The name is checked too, because ".." would lead to a folder that does exist.
  if (!isEntryName(slug) || !existsSync(folder)) {
    return toResult([issuesOf(`skills/${slug}`).error('', `Skill folder '${slug}' does not exist`)]);
  }
  const file = `skills/${slug}/SKILL.md`;
  return validateFile(
    join(folder, 'SKILL.md'),
    file,
    issuesOf(file).error('', 'SKILL.md not found', 'Create a SKILL.md file with YAML frontmatter'),
    (text) => joinResults([validateSkillContent(text, slug), toResult(findIconFaults(folder, slug))]),
  );
}

export function validateAllSkills(workspaceRoot: string): ValidationResult {
  const { warning } = issuesOf('skills/');
  return validateFolders(
    getWorkspaceSkillsPath(workspaceRoot),
    warning('', 'Skills directory does not exist (no skills configured)'),
    warning('', 'No skills configured'),
    (slug) => validateSkill(workspaceRoot, slug),
  );
}

export function validateSkillSlug(slug: string): ValidationResult {
  // Less strict than `SKILL_SLUG_PATTERN`: "a" and "-ab" pass here, although `createSkill` refuses
  // them.
  if (/^[a-z0-9-]+$/.test(slug)) return toResult([]);
  // `toSlug` can leave nothing, as for "__", and the suggestion then shows a fixed example.
  const suggestion = `Rename folder to '${toSlug(slug) || 'valid-slug-name'}'`;
  const { error } = issuesOf(`skills/${slug}`);
  return toResult([error('slug', 'Slug must be lowercase alphanumeric with hyphens', suggestion)]);
}

function findIconFaults(folder: string, slug: string): ValidationIssue[] {
  // One file with any of these endings is enough. A missing icon is a warning, so the skill stays
  // valid.
  if (['svg', 'png', 'jpg', 'jpeg'].some((extension) => existsSync(join(folder, `icon.${extension}`)))) return [];
  const suggestion = `Search for '${slug.replaceAll('-', ' ')} icon' on ${ICON_LIBRARIES}. Save as icon.svg in the skill folder.`;
  return [issuesOf(`skills/${slug}/`).warning('icon', 'No icon found', suggestion)];
}
