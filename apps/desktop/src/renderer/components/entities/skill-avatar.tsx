/*
 * Draws a skill's icon, with a lightning bolt as the fallback. The request is made for the
 * window's workspace, and `useEntityIcon` resolves it and follows later changes.
 */
import type { LoadedSkill } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { Zap } from 'lucide-react';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { skillIconRequest } from '@/lib/icon-requests.ts';
import { EntityIcon, type EntityIconLook } from './entity-icon.tsx';
import { useEntityIcon } from './use-entity-icon.ts';

interface SkillAvatarProps extends EntityIconLook {
  skill: LoadedSkill;
  /** Makes the icon as large as its parent element. */
  fluid?: boolean;
}

export function SkillAvatar({ skill, fluid, ...look }: SkillAvatarProps) {
  const icon = useEntityIcon(skillIconRequest(skill, useAtomValue(windowWorkspaceIdAtom) ?? ''));
  // `look` is spread last, so a value in it replaces the one set here, including the class for
  // `fluid`.
  return (
    <EntityIcon
      icon={icon}
      fallbackIcon={Zap}
      alt={skill.metadata.name}
      containerClassName={fluid ? 'size-full' : undefined}
      {...look}
    />
  );
}
