/*
 * Lists the workspace's sources, either all of them or those of one type, and opens a source when
 * its row is clicked. SourcesListPanel reads the sources and a loaded flag from atoms, then draws
 * nothing, an empty state with an add button, or a scrolling list. Within a row, SourceFacts turns
 * the source's type and derived connection status into badges through two lookup tables. A click
 * goes out through navigate, and the selected slug comes back in as a prop, so the panel keeps no
 * selection of its own.
 */
import type { LoadedSource } from '@zorva-agent/core';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { useAtomValue } from 'jotai';
import { DatabaseZap } from 'lucide-react';
import { localMcpEnabledAtom, sourcesAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { SourceAvatar } from '@/components/entities/source-avatar.tsx';
import { SourceMenu } from '@/components/entities/source-menu.tsx';
import { deriveConnectionStatus } from '@/components/entities/source-status.ts';
import { EmptyList } from '@/components/ui/empty.tsx';
import { ListBadge, ListRow, ListRowTitle } from '@/components/ui/list-row.tsx';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { navigate, routes } from '@/lib/navigate.ts';
import type { SourceFilter } from '../../../../shared/navigation.ts';
import { addSourceKey, SOURCE_TYPE_LOOKS } from '../source-types.ts';
import { LearnOrAdd } from './learn-or-add.tsx';

/**
 * Partial makes a lookup with an unlisted key have the type undefined, so callers must handle a
 * missing badge.
 */
type Badges = Partial<Record<string, { text: string; tint?: string }>>;

const TYPE_BADGES: Badges = {
  mcp: { text: 'MCP', tint: 'bg-accent/10 text-accent-text' },
  api: { text: 'API', tint: 'bg-success/10 text-success-text' },
  local: { text: 'Local', tint: 'bg-info/10 text-info-text' },
};

/** The badges for sources that are not connected, or whose connection was not tested. */
const STATUS_BADGES: Badges = {
  needs_auth: { text: '認証が必要', tint: 'bg-info/10 text-info-text' },
  failed: { text: '切断', tint: 'bg-destructive/10 text-destructive-text' },
  untested: { text: '未テスト' },
  local_disabled: { text: '無効' },
};

interface SourcesListPanelProps {
  sourceFilter?: SourceFilter;
  selectedSourceSlug?: string;
}

export function SourcesListPanel({ sourceFilter, selectedSourceSlug }: SourcesListPanelProps) {
  const type = sourceFilter?.sourceType;
  // Without a type in the filter, `!type` is true for every source and the whole list passes.
  const sources = useAtomValue(sourcesAtom).filter(({ config }) => !type || config.type === type);
  // Must come before the length check. Otherwise the empty state would appear while the sources
  // are still loading. The atom hooks above it run in each render, as React requires.
  if (!useAtomValue(workspaceData.sources.isLoadedAtom)) return null;
  // With a type filter this can be true although sources of other types exist, so the title names
  // the type and the add button gets that type's key.
  if (sources.length === 0) {
    return (
      <EmptyList
        icon={<DatabaseZap />}
        title={`${type ? SOURCE_TYPE_LOOKS[type].name : ''}ソースが設定されていません`}
        description="ソースはエージェントを外部データに接続します — MCPサーバー、REST API、ローカルフォルダ。"
      >
        <LearnOrAdd topic="sources" editKey={addSourceKey(type)} addLabel="ソースを追加" />
      </EmptyList>
    );
  }
  // The route of a row carries the current type along with the slug, so that opening a source
  // keeps the filter.
  return (
    <ScrollArea className="min-h-0 flex-1">
      {sources.map((source, index) => (
        <ListRow
          key={source.config.slug}
          avatar={<SourceAvatar source={source} size="sm" />}
          isFirst={index === 0}
          isSelected={source.config.slug === selectedSourceSlug}
          data-tutorial={index === 0 ? 'source-item-first' : undefined}
          menu={<SourceMenu source={source} />}
          buttonProps={{ onClick: () => navigate(routes.view.sources({ sourceSlug: source.config.slug, type })) }}
        >
          <ListRowTitle>{source.config.name}</ListRowTitle>
          <SourceFacts source={source} />
        </ListRow>
      ))}
    </ScrollArea>
  );
}

function SourceFacts({ source }: { source: LoadedSource }) {
  const { type, tagline, provider, connectionError } = source.config;
  // Undefined for a status without an entry in the table, and then the row shows no status badge.
  // An unlisted type, in contrast, still gets a badge, with the raw type as its text.
  const status = STATUS_BADGES[deriveConnectionStatus(source, useAtomValue(localMcpEnabledAtom))];
  return (
    <span className="flex w-full items-center gap-1.5 text-xs text-muted-foreground">
      <ListBadge className={TYPE_BADGES[type]?.tint}>{TYPE_BADGES[type]?.text ?? type}</ListBadge>
      {status && (
        <Hint label={connectionError} side="top">
          <ListBadge className={status.tint}>{status.text}</ListBadge>
        </Hint>
      )}
      <span className="truncate">{tagline || provider}</span>
    </span>
  );
}
