import { useEffect, useSyncExternalStore } from 'react';
import {
  getSkillIconSync,
  getSourceIconSync,
  loadSkillIcon,
  loadSourceIcon,
  subscribeToIcons,
} from '@/lib/icon-cache.ts';
import type { LoadedSkill, LoadedSource } from '../../../shared/types.ts';

/**
 * Returns the icon of a mention, and loads it into the cache. The badges in the sent message use the same cached icon.
 */
export function useMentionIcon(
  { skill, source }: { skill?: LoadedSkill; source?: LoadedSource },
  workspaceId?: string,
): string | undefined {
  useEffect(() => {
    if (!workspaceId) return;
    if (skill) void loadSkillIcon(skill, workspaceId);
    if (source) void loadSourceIcon({ config: source.config, workspaceId });
  }, [skill, source, workspaceId]);

  return useSyncExternalStore(subscribeToIcons, () => {
    if (!workspaceId) return undefined;
    const icon = skill
      ? getSkillIconSync(workspaceId, skill.slug)
      : source && getSourceIconSync(workspaceId, source.config.slug);
    return icon ?? undefined;
  });
}
