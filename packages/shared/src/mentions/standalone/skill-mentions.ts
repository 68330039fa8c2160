// Other programs that read messages use this module. The application itself does not.

// Matches the older form of a skill mention: "@slug" at the start of the text or after white space.

const pattern = /(?:^|\s)@([\w-]+)/g;

export function parseSkillMentions(text: string, availableSlugs: readonly string[]): string[] {
  const slugs = new Set(Array.from(text.matchAll(pattern), ([, slug = '']) => slug));
  return [...slugs].filter((slug) => availableSlugs.includes(slug));
}

export function stripSkillMentions(text: string): string {
  return text.replace(pattern, '').replace(/\s+/g, ' ').trim();
}
