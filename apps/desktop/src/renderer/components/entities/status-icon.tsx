/*
 * Resolves a status's icon for the window's workspace and draws it, with a circle as the fallback.
 */
import { useAtomValue } from 'jotai';
import { Circle } from 'lucide-react';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { statusIconRequest } from '@/lib/icon-requests.ts';
import { EntityIcon, type EntityIconLook } from './entity-icon.tsx';
import { useEntityIcon } from './use-entity-icon.ts';

/** The icon has the colour of the text around it. */
export function StatusIcon({ statusId, icon, ...look }: EntityIconLook & { statusId: string; icon?: string }) {
  const resolved = useEntityIcon(statusIconRequest(statusId, icon, useAtomValue(windowWorkspaceIdAtom) ?? ''));
  // `look` comes after `size`, so the caller's size wins, as with the 'xs' that
  // `statusConfigToSessionStatus` passes.
  return <EntityIcon icon={resolved} size="sm" fallbackIcon={Circle} {...look} />;
}
