/*
 * Gives each source type the name and icon it is shown with, and the key for the popover that adds
 * such a source.
 */
import type { SourceType } from '@zorva-agent/core';
import { FolderOpen, Globe } from 'lucide-react';
import type { ComponentType } from 'react';
import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { McpIcon } from '@/components/icons/mcp-icon.tsx';

export const SOURCE_TYPE_LOOKS: Record<SourceType, { name: string; Icon: ComponentType }> = {
  api: { name: 'API', Icon: Globe },
  mcp: { name: 'MCP', Icon: McpIcon },
  local: { name: 'ローカルフォルダ', Icon: FolderOpen },
};

/**
 * `mcp` gives `add-source-mcp`, and no type gives `add-source`.
 */
export function addSourceKey(sourceType: SourceType | undefined): EditContextKey {
  return sourceType ? `add-source-${sourceType}` : 'add-source';
}
