// For programs that read messages without this application. Nothing in the application uses it.

// The older way to mention a skill: "@slug", at the start or after white space.

const pattern = /(?:^|\s)@([\w-]+)/g;

export function parseSkillMentions(text: string, availableSlugs: readonly string[]): string[] {
  const slugs = new Set(Array.from(text.matchAll(pattern), ([, slug = '']) => slug));
  return [...slugs].filter((slug) => availableSlugs.includes(slug));
}

export function stripSkillMentions(text: string): string {
  return text.replace(pattern, '').replace(/\s+/g, ' ').trim();
}
