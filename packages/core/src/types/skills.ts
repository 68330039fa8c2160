/** The front matter of a skill's instruction file. */
export interface SkillMetadata {
  name: string;
  description: string;
  globs?: string[];
  /** Tools that need no permission while the skill is active. */
  alwaysAllow?: string[];
  /** An emoji or a web address. */
  icon?: string;
  /** Slugs of the sources that are switched on when somebody mentions the skill. */
  requiredSources?: string[];
}

export interface LoadedSkill {
  slug: string;
  metadata: SkillMetadata;
  /** The instructions. */
  content: string;
  iconPath?: string;
  path: string;
  source: SkillOrigin;
}

/**
 * Where a skill was found. If several have the same slug, the project's skill wins over the workspace's, and the
 * workspace's over the global one.
 */
export type SkillOrigin = 'global' | 'workspace' | 'project';
