// Mentions travel in a message's text: [source:slug], [skill:slug] or [skill:plugin:slug], [file:path] and
// [folder:path]. Used by pages too: no Node here.

export interface ParsedMentions {
  skills: string[];
  sources: string[];
  files: string[];
  folders: string[];
}

/** A character of the name that may stand before a skill's slug. Part of a regular expression. */
export const WS_ID_CHARS = '[\\w .-]';

const patterns = {
  source: /\[source:([\w-]+)\]/g,
  skill: new RegExp(`\\[skill:(?:${WS_ID_CHARS}+:)?([\\w-]+)\\]`, 'g'),
  file: /\[file:([^\]]+)\]/g,
  folder: /\[folder:([^\]]+)\]/g,
};

/** What a text mentions, each once. Sources and skills count only when they are available. */
export function parseMentions(
  text: string,
  availableSkillSlugs: readonly string[],
  availableSourceSlugs: readonly string[],
): ParsedMentions {
  const find = (pattern: RegExp) => [...new Set(Array.from(text.matchAll(pattern), ([, value = '']) => value))];
  return {
    skills: find(patterns.skill).filter((slug) => availableSkillSlugs.includes(slug)),
    sources: find(patterns.source).filter((slug) => availableSourceSlugs.includes(slug)),
    files: find(patterns.file),
    folders: find(patterns.folder),
  };
}

/** The text without its mentions, available or not, on one line. */
export function stripAllMentions(text: string): string {
  return Object.values(patterns)
    .reduce((rest, pattern) => rest.replace(pattern, ''), text)
    .replace(/\s+/g, ' ')
    .trim();
}
