import { AGENTS_PLUGIN_NAME, findMentionMatches, type MentionMatch } from '@zorva-agent/shared/mentions';
import type { ContentBadge, LoadedSkill, LoadedSource } from '../../shared/types.ts';
import { getSkillIconSync, getSourceIconSync } from './icon-cache.ts';

/** Finds the mentions in a text. Recognises only the given skills and sources. */
export function findMentions(text: string, skills: readonly LoadedSkill[], sources: readonly LoadedSource[]) {
  return findMentionMatches(
    text,
    skills.map(({ slug }) => slug),
    sources.map(({ config }) => config.slug),
  );
}

export function skillMention({ slug, source }: LoadedSkill, workspaceSlug?: string): string {
  // A mention usually contains the workspace's name. The name is left out if mentions cannot contain its characters,
  // such as Japanese ones.
  const plugin = source === 'workspace' ? workspaceSlug : AGENTS_PLUGIN_NAME;
  const qualified = `[skill:${plugin}:${slug}]`;
  return plugin && findMentionMatches(qualified, [slug], []).length > 0 ? qualified : `[skill:${slug}]`;
}

/** Returns what a mention refers to, and the label of its chip. */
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

/**
 * Returns the chips that a message shows for its mentions. Each chip contains its label and icon, so it can be drawn
 * even in another workspace.
 */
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
