export { splitFrontMatter, type FrontMatterText } from './front-matter.ts';
export { isValidSkillSlug, SKILL_SLUG_PATTERN } from './names.ts';
export { normalizeRequiredSources, parseSkillFile, SkillMetadataSchema } from './skill-file.ts';
export {
  createSkill,
  deleteSkill,
  downloadSkillIcon,
  getSkillIconPath,
  GLOBAL_AGENT_SKILLS_DIR,
  listSkillSlugs,
  loadAllSkills,
  loadSkill,
  loadSkillBySlug,
  loadSkillFromDir,
  loadSkillsFromDir,
  loadWorkspaceSkills,
  PROJECT_AGENT_SKILLS_DIR,
  skillExists,
  skillNeedsIconDownload,
  type NewSkill,
} from './storage.ts';
export { validateAllSkills, validateSkill, validateSkillContent, validateSkillSlug } from './validators.ts';
