import { randomUUID } from 'node:crypto';
import type { FolderSourceConfig, McpSourceConfig, SourceType } from '@zorva-agent/core';
import { deriveServiceUrl, downloadIcon, getHighQualityLogoUrl, isIconUrl, validateIconValue } from '../icons/index.ts';
import { firstFreeName, isFolder, toServerName, toSlug } from '../utils/index.ts';
import { saveSourceGuide } from './guide.ts';
import { downloadSourceIcon } from './icon.ts';
import { getSourcePath } from './layout.ts';
import { assertSourceConfig, deleteSource, loadSourceConfig, saveSourceConfig } from './storage.ts';

/** The block of its type says where the source is. */
export interface CreateSourceInput extends Partial<Record<SourceType, object>> {
  name: string;
  provider: string;
  type: SourceType;
  enabled?: boolean;
  icon?: string;
}

/** Of a new MCP source that does not say yet where its server is. The name never resolves. */
const NO_SERVER: McpSourceConfig = { url: 'https://new-source.invalid/mcp', authType: 'none' };

/**
 * Fails when the block of an API or a folder is missing, or any block is not valid, and leaves nothing then. An icon that
 * cannot be had is no failure.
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
    // Before the icon is fetched: meanwhile an agent may write its own guide, or somebody delete the source.
    saveSourceGuide(workspaceRoot, slug, { raw: guideTemplate(name) });
  } catch (error) {
    deleteSource(workspaceRoot, slug); // Its folder would keep the slug from being used.
    throw error;
  }
  await fetchIcon(workspaceRoot, config);
  return loadSourceConfig(workspaceRoot, slug) ?? config;
}

/** A folder name for a new source, which its tool server can have, too. */
export function generateSourceSlug(workspaceRoot: string, name: string): string {
  const isTaken = (slug: string) => toServerName(slug) !== slug || isFolder(getSourcePath(workspaceRoot, slug));
  return firstFreeName(toSlug(name, 50) || 'source', isTaken);
}

/** Downloads the source's icon, or without one its service's logo. */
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
