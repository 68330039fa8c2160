/*
 * Draws a workspace as a small avatar. `useEntityIcon` resolves its icon, and only a result of the
 * kind 'file' is used as a picture; for another kind, the initial is shown.
 */
import type { Workspace } from '@zorva-agent/core';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { CrossfadeAvatar } from '@/components/ui/avatar.tsx';
import { workspaceIconRequest } from '@/lib/icon-requests.ts';
import { useEntityIcon } from './use-entity-icon.ts';

/** The workspace's icon, or the first letter of its name. */
export function WorkspaceIcon({
  workspace,
  className,
}: {
  workspace: Pick<Workspace, 'id' | 'name' | 'iconUrl'>;
  className?: string;
}) {
  const icon = useEntityIcon(workspaceIconRequest(workspace));
  // Destructuring a string yields a whole code point, so a name that starts with 🚀 keeps it
  // intact, where `name[0]` would give half of it. An empty name yields '?'.
  const [initial = '?'] = workspace.name;
  return (
    <CrossfadeAvatar
      src={icon.kind === 'file' ? icon.value : undefined}
      fallback={initial.toUpperCase()}
      className={cn('size-5 rounded-[5px] text-[10px]', className)}
      fallbackClassName="bg-accent/15 leading-none font-semibold text-accent-text"
    />
  );
}
