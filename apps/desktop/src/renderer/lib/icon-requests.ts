import type { FolderSourceConfig, LoadedSkill, Workspace } from '@zorva-agent/core';
import { ICON_EXTENSIONS, isEmoji, isIconUrl } from '@zorva-agent/shared/icons/emoji';
import { getPathBasename } from './platform.ts';

// Where each kind of entity has its icon.

export interface IconRequest {
  entityType: 'source' | 'skill' | 'status' | 'workspace';
  workspaceId: string;
  identifier: string;
  /** From the configuration. An emoji wins over a file, and a file over the address that it was downloaded from. */
  iconValue?: string;
  /** Relative to the workspace's folder. The first that exists is taken. */
  files: string[];
  /** Without a file, the logo of the service at this address. */
  serviceUrl?: string;
}

export interface ResolvedEntityIcon {
  kind: 'emoji' | 'file' | 'fallback';
  /** The emoji, or the image's address. */
  value?: string;
  /** A drawing that takes the colour of the text around it. */
  colorable: boolean;
  /** The cleaned markup of a colorable drawing. */
  rawSvg?: string;
}

export function sourceIconRequest(config: FolderSourceConfig, workspaceId: string): IconRequest {
  const { slug, icon } = config;
  return {
    entityType: 'source',
    workspaceId,
    identifier: slug,
    iconValue: icon,
    files: candidates(`sources/${slug}`, 'icon', icon),
    serviceUrl: serviceUrlOf(config),
  };
}

export function skillIconRequest({ slug, source, metadata, iconPath }: LoadedSkill, workspaceId: string): IconRequest {
  // A page can read only the workspace's folder, and a skill of the same slug in there is another skill.
  const found = iconPath && `./${getPathBasename(iconPath)}`; // it may be of a kind that is not looked for here
  const files = source === 'workspace' ? candidates(`skills/${slug}`, 'icon', found || metadata.icon) : [];
  // A cloned project may be a stranger's, who would learn that it is open.
  const iconValue = source === 'project' && isIconUrl(metadata.icon ?? '') ? undefined : metadata.icon;
  return { entityType: 'skill', workspaceId, identifier: slug, iconValue, files };
}

export function statusIconRequest(statusId: string, icon: string | undefined, workspaceId: string): IconRequest {
  const files = candidates('statuses/icons', statusId, icon);
  return { entityType: 'status', workspaceId, identifier: statusId, iconValue: icon, files };
}

/** The address of a local icon ends in the time of its last change, so a replaced file makes another request. */
export function workspaceIconRequest({ id, iconUrl }: Pick<Workspace, 'id' | 'iconUrl'>): IconRequest {
  const name = iconUrl && /^file:\/\/.*[/\\]([^/\\?]+)(?:\?t=.*)?$/.exec(iconUrl)?.[1];
  return { entityType: 'workspace', workspaceId: id, identifier: id, iconValue: iconUrl, files: name ? [name] : [] };
}

/** The icon, when the configuration holds it. */
export function configuredIcon({ iconValue }: IconRequest): ResolvedEntityIcon | undefined {
  if (typeof iconValue !== 'string' || !isEmoji(iconValue)) return undefined;
  return { kind: 'emoji', value: iconValue, colorable: false };
}

/** The image's address, when the configuration names one. */
export function configuredAddress({ iconValue }: IconRequest): string | undefined {
  return typeof iconValue === 'string' && isIconUrl(iconValue) ? iconValue : undefined;
}

function serviceUrlOf(config: FolderSourceConfig): string | undefined {
  if (config.type === 'api') return config.api.baseUrl;
  return config.type === 'mcp' && 'url' in config.mcp ? config.mcp.url : undefined;
}

function candidates(folder: string, name: string, iconValue: unknown): string[] {
  if (!iconValue || (typeof iconValue === 'string' && isIconUrl(iconValue)))
    return ICON_EXTENSIONS.map((extension) => `${folder}/${name}${extension}`);
  return typeof iconValue === 'string' && iconValue.startsWith('./') ? [`${folder}/${iconValue.slice(2)}`] : [];
}
