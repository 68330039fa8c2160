import type { FolderSourceConfig, LoadedSkill } from '@zorva-agent/core';
import {
  configuredAddress,
  configuredIcon,
  type IconRequest,
  type ResolvedEntityIcon,
  skillIconRequest,
  sourceIconRequest,
} from './icon-requests.ts';
import { getForegroundColor, sanitizeSvgForInline, svgToDataUrl, themeSvgContent } from './svg.ts';

// Stores all icons of the page. Updates them when the workspace's files or the theme change, and notifies the
// components that show them.

export const EMOJI_ICON_PREFIX = 'emoji:';
const FALLBACK_ICON: ResolvedEntityIcon = { kind: 'fallback', colorable: false };

type Entity = Pick<IconRequest, 'entityType' | 'workspaceId' | 'identifier'>;

interface Found {
  icon: ResolvedEntityIcon;
  /** The content of an SVG file, from which the icon is drawn again when the theme changes. */
  svg?: string;
}

/** The stored icon of one source, skill, status or workspace. It stays the same until a new icon has been read. */
interface Entry extends Found {
  request: IconRequest;
  reading: Promise<void>;
}

const entries = new Map<string, Entry>();
const listeners = new Set<() => void>();
let isFollowingFiles = false;

export function subscribeToIcons(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Returns the icon that has been loaded so far. Does not load one. */
export function getIcon(entity: Entity): ResolvedEntityIcon {
  return entries.get(keyOf(entity))?.icon ?? FALLBACK_ICON;
}

/** Loads an icon. Equal requests share one result, so the files are read only once. */
export async function loadIcon(request: IconRequest): Promise<ResolvedEntityIcon> {
  followFiles();
  const entry = entries.get(keyOf(request));
  await (JSON.stringify(entry?.request) === JSON.stringify(request) ? entry?.reading : read(request));
  return getIcon(request);
}

/** Draws the icons again in the colours of the theme. Call this after the theme has changed. */
export function recolorIcons(): void {
  for (const entry of entries.values()) {
    if (entry.svg !== undefined) entry.icon = { ...entry.icon, value: svgToThemedDataUrl(entry.svg) };
  }
  notify();
}

// These functions return the icon as text, for HTML that is built from strings. The text is the address of an image or
// an emoji with the prefix `emoji:`. If there is no icon, they return null.

export async function loadSourceIcon(source: { config: FolderSourceConfig; workspaceId: string }) {
  return asText(await loadIcon(sourceIconRequest(source.config, source.workspaceId)));
}

export async function loadSkillIcon(skill: LoadedSkill, workspaceId: string) {
  return asText(await loadIcon(skillIconRequest(skill, workspaceId)));
}

export function getSourceIconSync(workspaceId: string, slug: string) {
  return asText(getIcon({ entityType: 'source', workspaceId, identifier: slug }));
}

export function getSkillIconSync(workspaceId: string, slug: string) {
  return asText(getIcon({ entityType: 'skill', workspaceId, identifier: slug }));
}

function asText({ kind, value }: ResolvedEntityIcon): string | null {
  return kind === 'emoji' ? `${EMOJI_ICON_PREFIX}${value}` : (value ?? null);
}

function keyOf({ entityType, workspaceId, identifier }: Entity): string {
  return `${entityType}:${workspaceId}:${identifier}`;
}

function notify(): void {
  for (const listener of listeners) listener();
}

function followFiles(): void {
  if (isFollowingFiles) return;
  isFollowingFiles = true;
  const readAgain = (type: IconRequest['entityType']) => () => {
    for (const { request } of entries.values()) if (request.entityType === type) void read(request);
  };
  window.appBridge.onSourcesChanged(readAgain('source'));
  window.appBridge.onSkillsChanged(readAgain('skill'));
  window.appBridge.onStatusesChanged(readAgain('status'));
}

function read(request: IconRequest): Promise<void> {
  const key = keyOf(request);
  const reading: Promise<void> = find(request).then(({ icon, svg }) => {
    const newest = entries.get(key);
    if (newest?.reading !== reading) return newest?.reading;
    entries.set(key, { request, reading, icon, svg });
    return notify();
  });
  entries.set(key, { icon: FALLBACK_ICON, ...entries.get(key), request, reading });
  return reading;
}

async function find(request: IconRequest): Promise<Found> {
  const configured = configuredIcon(request);
  if (configured) return { icon: configured };

  // An unreadable file counts as missing.
  const contents = await Promise.all(
    request.files.map((file) => window.appBridge.readWorkspaceImage(request.workspaceId, file).catch(() => null)),
  );
  const index = contents.findIndex(Boolean);
  const content = contents[index];
  if (!content) return image(configuredAddress(request) ?? (await findLogo(request)));
  if (!request.files[index]?.toLowerCase().endsWith('.svg')) return image(content);
  if (request.entityType === 'workspace') return image(svgToDataUrl(content));

  // An SVG with a stylesheet would change the styles of the page, so it is shown as an image.
  const rawSvg =
    content.includes('currentColor') && !/<style/i.test(content) ? sanitizeSvgForInline(content) : undefined;
  return { svg: content, icon: { kind: 'file', value: svgToThemedDataUrl(content), colorable: !!rawSvg, rawSvg } };
}

async function findLogo({ serviceUrl, identifier }: IconRequest): Promise<string | null> {
  if (!serviceUrl) return null;
  try {
    return await window.appBridge.getLogoUrl(serviceUrl, identifier);
  } catch (error) {
    console.error('[IconCache] Failed to resolve logo URL:', error);
    return null;
  }
}

function image(address: string | null): Found {
  return { icon: address ? { kind: 'file', value: address, colorable: false } : FALLBACK_ICON };
}

function svgToThemedDataUrl(svg: string): string {
  return svgToDataUrl(themeSvgContent(svg, getForegroundColor()));
}
