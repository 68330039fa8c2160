export const SKILL_SLUG_PATTERN = /^[a-z0-9][a-z0-9-]{0,62}[a-z0-9]$/;

/** Of a new skill. One that a person has made may be in any folder. */
export function isValidSkillSlug(slug: string): boolean {
  return SKILL_SLUG_PATTERN.test(slug);
}
