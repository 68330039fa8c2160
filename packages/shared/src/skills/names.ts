export const SKILL_SLUG_PATTERN = /^[a-z0-9][a-z0-9-]{0,62}[a-z0-9]$/;

/** Applies to new skills only. A skill that was created by hand may be in a folder with any name. */
export function isValidSkillSlug(slug: string): boolean {
  return SKILL_SLUG_PATTERN.test(slug);
}
