import { randomUUID } from 'node:crypto';
import type { FolderSourceConfig, McpSourceConfig, SourceType } from '@zorva-agent/core';
import { deriveServiceUrl, downloadIcon, getHighQualityLogoUrl, isIconUrl, validateIconValue } from '../icons/index.ts';
import { firstFreeName, isFolder, toServerName, toSlug } from '../utils/index.ts';
import { saveSourceGuide } from './guide.ts';
import { downloadSourceIcon } from './icon.ts';
import { getSourcePath } from './layout.ts';
import { assertSourceConfig, deleteSource, loadSourceConfig, saveSourceConfig } from './storage.ts';

/**
 * `type` is also the name of the field with the connection data. For example, a source of the type "mcp" has its
 * address in the field `mcp`.
 */
export interface CreateSourceInput extends Partial<Record<SourceType, object>> {
  name: string;
  provider: string;
  type: SourceType;
  enabled?: boolean;
  icon?: string;
}

/** A new MCP source has this address until its real server is known. The host name never resolves. */
const NO_SERVER: McpSourceConfig = { url: 'https://new-source.invalid/mcp', authType: 'none' };

/**
 * Creates a source. Throws if the connection data of an API or a folder is missing, or if any connection data is
 * invalid. No files remain in that case. A missing icon is not an error.
 */
export async function createSource(workspaceRoot: string, input: CreateSourceInput): Promise<FolderSourceConfig> {
  const { name, provider, type, enabled = true } = input;
  const slug = generateSourceSlug(workspaceRoot, name);
  const icon = validateIconValue(input.icon, 'sources');
  const now = Date.now();
  const config: unknown = {
    id: `${slug}_${randomUUID().slice(0, 8)}`,
    name,
    slug,
    enabled,
    provider,
    type,
    createdAt: now,
    updatedAt: now,
    [type]: input[type] ?? (type === 'mcp' ? NO_SERVER : undefined),
    ...(icon && { icon }),
  };
  assertSourceConfig(config);
  try {
    saveSourceConfig(workspaceRoot, config);
    // Writes the guide before the icon is downloaded. During the download, an agent may write its own guide, or
    // somebody may delete the source.
    saveSourceGuide(workspaceRoot, slug, { raw: guideTemplate(name) });
  } catch (error) {
    deleteSource(workspaceRoot, slug); // Frees the slug for the next attempt.
    throw error;
  }
  await fetchIcon(workspaceRoot, config);
  return loadSourceConfig(workspaceRoot, slug) ?? config;
}

/** Returns a free folder name, which is also valid as the name of the source's tool server. */
export function generateSourceSlug(workspaceRoot: string, name: string): string {
  const isTaken = (slug: string) => toServerName(slug) !== slug || isFolder(getSourcePath(workspaceRoot, slug));
  return firstFreeName(toSlug(name, 50) || 'source', isTaken);
}

/** Downloads the source's icon. If it has none, downloads the logo of its service. */
async function fetchIcon(workspaceRoot: string, config: FolderSourceConfig): Promise<void> {
  const { id, slug, icon, provider } = config;
  if (icon) {
    if (isIconUrl(icon)) await downloadSourceIcon(workspaceRoot, slug, icon);
    return;
  }
  const serviceUrl = deriveServiceUrl(config);
  const logo = serviceUrl && (await getHighQualityLogoUrl(serviceUrl, provider));
  if (!logo || !(await downloadIcon(getSourcePath(workspaceRoot, slug), logo, 'sources'))) return;
  const current = loadSourceConfig(workspaceRoot, slug);
  if (current?.id === id && !current.icon) saveSourceConfig(workspaceRoot, { ...current, icon: logo });
}

const guideTemplate = (name: string) => `# ${name}

## Guidelines

(Add usage guidelines here)

## Context

(Add context about this source)
`;
