// Mentions in the text of a message: [source:slug], [skill:slug] or [skill:plugin:slug], [file:path] and [folder:path].
// The pages import this module too, so it must not use Node functions.

export * from './plan-message.ts';
export * from './standalone/skill-mentions.ts';

export type MentionItemType = 'source' | 'skill' | 'file' | 'folder';

export interface MentionMatch {
  type: MentionItemType;
  /** A slug or a path. */
  id: string;
  fullMatch: string;
  startIndex: number;
}

export interface ParsedMentions {
  skills: string[];
  sources: string[];
  files: string[];
  folders: string[];
}

/** The plugin name of global and project skills. Skills of a workspace have the workspace's own plugin name. */
export const AGENTS_PLUGIN_NAME = '.agents';

/** Part of a regular expression. Matches one character of the plugin name that may stand before a skill's slug. */
export const WS_ID_CHARS = '[\\w .-]';

/** Matches the name of a folder, which may be any name that a person chose. */
const SLUG = '[^\\][:\\r\\n]+';

/**
 * Matches a path up to the first "]". A name may contain brackets, such as "[id].tsx". Brackets with a colon are no
 * part of the path, because they belong to another mention.
 * The pattern matches whole runs of characters. Alternatives for each character would overflow the stack in a text of
 * several megabytes.
 */
const PATH = '(?=[^\\]])[^\\][]*(?:\\[(?:[^\\][:]*\\])?[^\\][]*)*';

const patterns = {
  source: new RegExp(`\\[source:(${SLUG})\\]`, 'g'),
  skill: new RegExp(`\\[skill:(?:${WS_ID_CHARS}+:)?(${SLUG})\\]`, 'g'),
  file: new RegExp(`\\[file:(${PATH})\\]`, 'g'),
  folder: new RegExp(`\\[folder:(${PATH})\\]`, 'g'),
};

const TYPES: readonly MentionItemType[] = ['source', 'skill', 'file', 'folder'];

/**
 * Returns every mention in the order of the text. Ignores sources and skills that are not available. If a path contains
 * another mention, returns both.
 */
export function findMentionMatches(
  text: string,
  availableSkillSlugs: readonly string[],
  availableSourceSlugs: readonly string[],
): MentionMatch[] {
  const available = { skill: availableSkillSlugs, source: availableSourceSlugs, file: null, folder: null };
  return TYPES.flatMap((type) =>
    Array.from(text.matchAll(patterns[type]), ({ 0: fullMatch, 1: id = '', index }) => ({
      type,
      id,
      fullMatch,
      startIndex: index,
    })),
  )
    .filter(({ type, id }) => available[type]?.includes(id) ?? true)
    .toSorted((a, b) => a.startIndex - b.startIndex);
}

/** Returns the mentioned items of each type, without duplicates. */
export function parseMentions(
  text: string,
  availableSkillSlugs: readonly string[],
  availableSourceSlugs: readonly string[],
): ParsedMentions {
  const matches = findMentionMatches(text, availableSkillSlugs, availableSourceSlugs);
  const find = (type: MentionItemType) => [...new Set(matches.filter((m) => m.type === type).map(({ id }) => id))];
  return { skills: find('skill'), sources: find('source'), files: find('file'), folders: find('folder') };
}

export function hasMentions(...scan: Parameters<typeof findMentionMatches>): boolean {
  return findMentionMatches(...scan).length > 0;
}

/** Removes all mentions from the text, including those of unavailable items. */
export function dropMentions(text: string): string {
  return TYPES.reduce((rest, type) => rest.replace(patterns[type], ''), text);
}

/** Removes all mentions, and joins the rest into one line. */
export function stripAllMentions(text: string): string {
  return toOneLine(dropMentions(text));
}

/**
 * Adds a space to everything that looks like a mention, so that it stays readable but has no effect. Use this for text
 * from outside before it becomes part of a message.
 */
export function withoutMentions(text: string): string {
  return text.replace(new RegExp(`\\[(?=(?:${TYPES.join('|')}):)`, 'g'), '[ ');
}

/** Removes all mentions of this item, and joins the rest into one line. */
export function removeMention(text: string, type: MentionItemType, id: string): string {
  const rest = text.replaceAll(`[${type}:${id}]`, '');
  return toOneLine(rest.replace(patterns[type], (mention, found) => (found === id ? '' : mention)));
}

/** Returns the plugin name of a workspace's skills, derived from the path of its folder. */
export function extractWorkspaceSlugFromPath(rootPath: string, fallbackId: string): string {
  return rootPath.split(/[/\\]/).findLast(Boolean) ?? fallbackId;
}

function toOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
