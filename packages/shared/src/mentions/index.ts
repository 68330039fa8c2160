// Mentions travel in a message's text: [source:slug], [skill:slug] or [skill:plugin:slug], [file:path] and
// [folder:path]. Used by pages too: no Node here.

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

/** What stands before a global or a project skill's name, where a workspace's skill has the workspace's plugin name. */
export const AGENTS_PLUGIN_NAME = '.agents';

/** A character of the name that may stand before a skill's slug. Part of a regular expression. */
export const WS_ID_CHARS = '[\\w .-]';

/** The name of a folder, which may be a person's own choice. */
const SLUG = '[^\\][:\\r\\n]+';

/**
 * Up to the first "]", but a name such as "[id].tsx" has brackets of its own. Those with a colon are another mention.
 * Whole runs are matched, since a choice at each character would overflow the stack in a text of megabytes.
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
 * Every mention, in the order of the text. Sources and skills count only when they are available. A path may enclose
 * another mention: then both are found.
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

/** What a text mentions, each once. */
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

/** The text without its mentions, available or not. */
export function dropMentions(text: string): string {
  return TYPES.reduce((rest, type) => rest.replace(patterns[type], ''), text);
}

/** The text without its mentions, on one line. */
export function stripAllMentions(text: string): string {
  return toOneLine(dropMentions(text));
}

/** For a text from outside that becomes part of a message: what looks like a mention can be read, but is none. */
export function withoutMentions(text: string): string {
  return text.replace(new RegExp(`\\[(?=(?:${TYPES.join('|')}):)`, 'g'), '[ ');
}

/** The text without any mention of this one thing, on one line. */
export function removeMention(text: string, type: MentionItemType, id: string): string {
  const rest = text.replaceAll(`[${type}:${id}]`, '');
  return toOneLine(rest.replace(patterns[type], (mention, found) => (found === id ? '' : mention)));
}

/** The name that qualifies a workspace's skills, as far as its folder tells it. */
export function extractWorkspaceSlugFromPath(rootPath: string, fallbackId: string): string {
  return rootPath.split(/[/\\]/).findLast(Boolean) ?? fallbackId;
}

function toOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
