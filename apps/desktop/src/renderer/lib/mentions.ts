import { AGENTS_PLUGIN_NAME, findMentionMatches, type MentionMatch } from '@zorva-agent/shared/mentions';
import type { ContentBadge, LoadedSkill, LoadedSource } from '../../shared/types.ts';
import { getSkillIconSync, getSourceIconSync } from './icon-cache.ts';

/** The mentions of a text, with the skills and sources that a window knows. */
export function findMentions(text: string, skills: readonly LoadedSkill[], sources: readonly LoadedSource[]) {
  return findMentionMatches(
    text,
    skills.map(({ slug }) => slug),
    sources.map(({ config }) => config.slug),
  );
}

export function skillMention({ slug, source }: LoadedSkill, workspaceSlug?: string): string {
  // A folder may have a Japanese name, with which the text would be no mention.
  const plugin = source === 'workspace' ? workspaceSlug : AGENTS_PLUGIN_NAME;
  const qualified = `[skill:${plugin}:${slug}]`;
  return plugin && findMentionMatches(qualified, [slug], []).length > 0 ? qualified : `[skill:${slug}]`;
}

/** What a mention stands for, and what its chip says. */
export function describeMention(
  { type, id }: Pick<MentionMatch, 'type' | 'id'>,
  skills: readonly LoadedSkill[],
  sources: readonly LoadedSource[],
): { label: string; skill?: LoadedSkill; source?: LoadedSource; filePath?: string } {
  if (type === 'skill') {
    const skill = skills.find(({ slug }) => slug === id);
    return { label: skill?.metadata.name || id, skill };
  }
  if (type === 'source') {
    const source = sources.find(({ config }) => config.slug === id);
    return { label: source?.config.name || id, source };
  }
  return { label: id.slice(id.lastIndexOf('/') + 1) || id, filePath: id };
}

/** The chips of a message, which can be drawn later without the workspace at hand. */
export function extractBadges(
  text: string,
  skills: readonly LoadedSkill[],
  sources: readonly LoadedSource[],
  workspace: { id: string; slug: string },
): ContentBadge[] {
  return findMentions(text, skills, sources).map((match) => {
    const { type, id, fullMatch, startIndex: start } = match;
    const { label, skill, source, filePath } = describeMention(match, skills, sources);
    const icon = (skill && getSkillIconSync(workspace.id, id)) || (source && getSourceIconSync(workspace.id, id));
    const rawText = skill ? skillMention(skill, workspace.slug) : fullMatch;
    return { type, label, rawText, iconDataUrl: icon || undefined, filePath, start, end: start + fullMatch.length };
  });
}
