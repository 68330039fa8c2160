import type { FolderSourceConfig, LoadedSkill, Workspace } from '@zorva-agent/core';
import { ICON_EXTENSIONS, isEmoji, isIconUrl } from '@zorva-agent/shared/icons/emoji';
import { getPathBasename } from './platform.ts';

// Describes where the icons of sources, skills, statuses and workspaces are found.

export interface IconRequest {
  entityType: 'source' | 'skill' | 'status' | 'workspace';
  workspaceId: string;
  identifier: string;
  /**
   * The icon in the configuration: an emoji, a web address or a file name. An emoji is used before `files`, and a web
   * address only if none of the files exists.
   */
  iconValue?: string;
  /** Paths relative to the workspace's folder. The first file that exists is used. */
  files: string[];
  /** The web address of a service. If no other icon is found, the service's logo is used. */
  serviceUrl?: string;
}

export interface ResolvedEntityIcon {
  kind: 'emoji' | 'file' | 'fallback';
  /** An emoji or the address of an image. */
  value?: string;
  /** Whether the icon is an SVG that is drawn in the colour of the text. */
  colorable: boolean;
  /** The sanitized markup of a colorable icon. */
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
  // Looks for icon files only if the skill belongs to the workspace, because the page can read no other folder. If the
  // workspace's folder contains a skill with the same slug, that is another skill, and its icon would be wrong.
  const found = iconPath && `./${getPathBasename(iconPath)}`;
  const files = source === 'workspace' ? candidates(`skills/${slug}`, 'icon', found || metadata.icon) : [];
  // Ignores the web address of an icon if the skill belongs to a project. A stranger may have written the project, and
  // loading the icon would tell them when the project is opened.
  const iconValue = source === 'project' && isIconUrl(metadata.icon ?? '') ? undefined : metadata.icon;
  return { entityType: 'skill', workspaceId, identifier: slug, iconValue, files };
}

export function statusIconRequest(statusId: string, icon: string | undefined, workspaceId: string): IconRequest {
  const files = candidates('statuses/icons', statusId, icon);
  return { entityType: 'status', workspaceId, identifier: statusId, iconValue: icon, files };
}

/**
 * The address of a local icon ends with the file's modification time. So a replaced file has another address, and the
 * icon is read again.
 */
export function workspaceIconRequest({ id, iconUrl }: Pick<Workspace, 'id' | 'iconUrl'>): IconRequest {
  const name = iconUrl && /^file:\/\/.*[/\\]([^/\\?]+)(?:\?t=.*)?$/.exec(iconUrl)?.[1];
  return { entityType: 'workspace', workspaceId: id, identifier: id, iconValue: iconUrl, files: name ? [name] : [] };
}

/** Returns the icon if the configuration contains an emoji. */
export function configuredIcon({ iconValue }: IconRequest): ResolvedEntityIcon | undefined {
  if (typeof iconValue !== 'string' || !isEmoji(iconValue)) return undefined;
  return { kind: 'emoji', value: iconValue, colorable: false };
}

/** Returns the web address of the icon if the configuration contains one. */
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
