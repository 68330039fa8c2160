import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import type { SourceFilter } from '../../../shared/navigation.ts';

export type SourceType = SourceFilter['sourceType'];

export const SOURCE_TYPE_NAMES: Record<SourceType, string> = { api: 'API', mcp: 'MCP', local: 'ローカルフォルダ' };

export function addSourceKey(sourceType: SourceType | undefined): EditContextKey {
  return sourceType ? `add-source-${sourceType}` : 'add-source';
}
