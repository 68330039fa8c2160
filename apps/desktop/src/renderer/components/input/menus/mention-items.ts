import { toSearchForm } from '@zorva-agent/core/utils';
import type { MentionItemType } from '@zorva-agent/shared/mentions';
import { skillMention } from '@/lib/mentions.ts';
import type { FileSearchResult, LoadedSkill, LoadedSource } from '../../../../shared/types.ts';
import { isWord } from './inline-menu.ts';
import { bestScore, BEST_SCORE, containsQuery, rank } from './scoring.ts';

export interface MentionItem {
  type: MentionItemType;
  /** A slug, or a path below the working directory. */
  id: string;
  label: string;
  description?: string;
  /** The text of the mention in a message. */
  mention: string;
  skill?: LoadedSkill;
  source?: LoadedSource;
}

export interface Mentionables {
  skills: readonly LoadedSkill[];
  sources: readonly LoadedSource[];
  files: readonly FileSearchResult[];
  workspaceSlug?: string;
}

/** The characters that may come before an "@". After a letter, the "@" belongs to an e-mail address. */
const BEFORE_SIGN = String.raw`[\s\p{Ps}"'、。：]`;

/** Matches the last "@" of the line and everything after it, because names of files may contain spaces. */
export const MENTION_TRIGGER = new RegExp(
  `(?<=^|${BEFORE_SIGN})[@＠](?:[^@＠\\r\\n]|(?<!${BEFORE_SIGN})[@＠]){0,255}$`,
  'u',
);
const MAX_FILES = 20;

export function findMentionItems(
  { skills, sources, files, workspaceSlug }: Mentionables,
  query: string,
): MentionItem[] {
  const named = [...skills.map((skill) => skillItem(skill, workspaceSlug)), ...sources.map(sourceItem)];
  if (!query) return named;
  const searched = toSearchForm(query);
  const scoreOf = ({ label, id, description }: MentionItem) => {
    const score = bestScore([label, id], searched);
    if (isWord(query)) return containsQuery(query, label, id, description) ? score : null;
    // A query of several words may be an ordinary sentence. So it only matches names that begin with it.
    return score === BEST_SCORE && !/\s$/.test(query) ? score : null;
  };
  const best = (items: MentionItem[]) => rank(items, scoreOf);
  return best([...named, ...best(files.map(fileItem)).slice(0, MAX_FILES)]);
}

function skillItem(skill: LoadedSkill, workspaceSlug?: string): MentionItem {
  const { name, description } = skill.metadata;
  return {
    type: 'skill',
    id: skill.slug,
    label: name,
    description,
    mention: skillMention(skill, workspaceSlug),
    skill,
  };
}

function sourceItem(source: LoadedSource): MentionItem {
  const { slug, name, tagline } = source.config;
  return { type: 'source', id: slug, label: name, description: tagline, mention: `[source:${slug}]`, source };
}

function fileItem({ name, path, type: kind, relativePath }: FileSearchResult): MentionItem {
  const type = kind === 'directory' ? 'folder' : 'file';
  const id = relativePath || path;
  return { type, id, label: name, mention: `[${type}:${id}]` };
}
