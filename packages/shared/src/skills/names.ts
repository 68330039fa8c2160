export const SKILL_SLUG_PATTERN = /^[a-z0-9][a-z0-9-]{0,62}[a-z0-9]$/;

/**
 * Whether a new skill may have this slug. Existing skills may have any slug, because people can create a skill's folder
 * by hand.
 */
export function isValidSkillSlug(slug: string): boolean {
  return SKILL_SLUG_PATTERN.test(slug);
}
