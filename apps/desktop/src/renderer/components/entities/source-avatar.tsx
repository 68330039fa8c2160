/*
 * Draws a source's icon and, on request, a status dot over its lower right corner. `useEntityIcon`
 * resolves the picture, while the type of the source decides the fallback. The dot is derived from
 * the source's config at every render, and its size follows the size of the avatar.
 */
import type { LoadedSource } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { Globe, HardDrive, Mail, Plug } from 'lucide-react';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { McpIcon } from '@/components/icons/mcp-icon.tsx';
import { sourceIconRequest } from '@/lib/icon-requests.ts';
import { EntityIcon, type EntityIconLook, type IconComponent } from './entity-icon.tsx';
import { SourceStatusIndicator } from './source-status-indicator.tsx';
import { deriveConnectionStatus } from './source-status.ts';
import { useEntityIcon } from './use-entity-icon.ts';

/**
 * The keys are compared with a source's type. A type without an entry gets `Plug` from
 * `getSourceFallbackIcon`, so it can still be drawn.
 */
const SOURCE_FALLBACKS: Record<string, IconComponent> = { mcp: McpIcon, api: Globe, gmail: Mail, local: HardDrive };
/**
 * Maps the avatar's size to one of the three sizes of the dot: an `lg` avatar gets the `sm` dot,
 * which is 8 pixels wide. A new avatar size needs an entry here.
 */
const STATUS_SIZE_CONFIG = { xs: 'xs', sm: 'xs', md: 'sm', lg: 'sm', xl: 'md' } as const;

interface SourceAvatarProps extends EntityIconLook {
  source: LoadedSource;
  /** Makes the icon as large as its parent element. */
  fluid?: boolean;
  showStatus?: boolean;
}

export function getSourceFallbackIcon(type: string): IconComponent {
  return SOURCE_FALLBACKS[type] ?? Plug;
}

/**
 * `size` is taken out of `look` because the dot needs it too, and its default has to be the same
 * for both.
 */
export function SourceAvatar({ source, fluid, showStatus, size = 'md', ...look }: SourceAvatarProps) {
  const { config } = source;
  // Finds the icon with the id of the window's workspace. The source's own `workspaceId` cannot be used, because it is
  // the name of a folder.
  const icon = useEntityIcon(sourceIconRequest(config, useAtomValue(windowWorkspaceIdAtom) ?? ''));
  const picture = (
    <EntityIcon
      icon={icon}
      size={size}
      fallbackIcon={getSourceFallbackIcon(config.type)}
      alt={config.name}
      containerClassName={fluid ? 'size-full' : undefined}
      {...look}
    />
  );
  // Without the status, the picture needs no wrapper. With it, the `relative` span is the frame
  // against which the dot is positioned.
  if (!showStatus) return picture;
  return (
    <span className="relative inline-flex shrink-0">
      {picture}
      <SourceStatusIndicator
        status={deriveConnectionStatus(source)}
        errorMessage={config.connectionError}
        size={STATUS_SIZE_CONFIG[size]}
        className="absolute -right-[2px] -bottom-[2px]"
      />
    </span>
  );
}
