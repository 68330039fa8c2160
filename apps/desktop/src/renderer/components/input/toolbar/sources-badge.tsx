/*
 * Shows the enabled sources on a toolbar badge, and lists all loaded sources in a popover where
 * each can be switched. The selection is not stored here: a click on a row calls `onToggle` with
 * the slug, and the avatars, label and check marks change once the parent passes new
 * `enabledSourceSlugs`. The only state of its own is whether the popover is open.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { DatabaseZap } from 'lucide-react';
import { useState } from 'react';
import { SourceAvatar } from '@/components/entities/source-avatar.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '@/components/ui/popover.tsx';
import type { LoadedSource } from '../../../../shared/types.ts';
import { CheckMark } from '../check-mark.tsx';
import type { FreeFormInputProps } from '../composer-props.ts';
import { FilteredList } from '../filtered-list.tsx';
import { FreeFormInputContextBadge } from './context-badge.tsx';

const MAX_AVATARS = 3;

export function SourcesBadge(props: FreeFormInputProps & { onToggle(slug: string): void }) {
  const { sources = [], enabledSourceSlugs = [], isEmptySession, disabled, onToggle } = props;
  const [isOpen, setIsOpen] = useState(false);
  // Keeps the order of `sources`, not that of the slugs, and drops slugs that have no loaded
  // source, so the badge counts only what the list can show. The result holds the same objects as
  // `sources`, which the `includes` check of each row relies on.
  const selected = sources.filter(({ config }) => enabledSourceSlugs.includes(config.slug));
  // The label lists up to two names, such as "A, B", and gives the number from three on. Without a
  // selection the joined text is empty, so `||` falls through to "Choose Sources".
  const names = selected.map(({ config }) => config.name);

  const rows = sources.map((source) => ({
    id: source.config.slug,
    searchTexts: [source.config.name],
    content: (
      <>
        <SourceAvatar source={source} size="sm" />
        <span className="flex-1 truncate">{source.config.name}</span>
        <CheckMark isChecked={selected.includes(source)} />
      </>
    ),
    // Does not call `setIsOpen`, so switching a source does not itself close the popover and
    // several can be switched in a row.
    onSelect: () => onToggle(source.config.slug),
  }));

  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <FreeFormInputContextBadge
          icon={selected.length > 0 ? <AvatarStack sources={selected} /> : <DatabaseZap />}
          label={names.length > 2 ? `${names.length} sources` : names.join(', ') || 'Choose Sources'}
          tooltip="Sources"
          hasSelection={selected.length > 0}
          isExpanded={isEmptySession}
          showChevron
          isOpen={isOpen}
          disabled={disabled}
          // The avatars already show which sources are chosen, so this label is shortened before that of the folder.
          className={cn(selected.length > 0 && 'shrink-1000 @min-[400px]/bar:min-w-14')}
        />
      </PopoverTrigger>
      <PopoverContent
        aria-label="Sources"
        side="top"
        align="start"
        sideOffset={8}
        className="w-auto max-w-[320px] min-w-[200px] p-0"
      >
        {sources.length > 0 ? (
          <FilteredList
            label="Sources"
            groups={[rows]}
            filterPlaceholder="ソースを検索..."
            emptyText="候補がありません"
          />
        ) : (
          <p className="p-3 text-xs text-muted-foreground">
            ソースが設定されていません。
            <br />
            設定画面でソースを追加してください。
          </p>
        )}
      </PopoverContent>
    </Popover>
  );
}

/**
 * Five sources give three avatars and "+2", while exactly three give no counter. The `*:` classes
 * style the direct children, so the counter gets the same tile as the avatars.
 */
function AvatarStack({ sources }: { sources: readonly LoadedSource[] }) {
  return (
    <span className="flex shrink-0 -space-x-1 *:relative *:flex *:size-5 *:items-center *:justify-center *:rounded-sm *:bg-background *:shadow-minimal">
      {sources.slice(0, MAX_AVATARS).map((source) => (
        <span key={source.config.slug}>
          <SourceAvatar source={source} size="xs" />
        </span>
      ))}
      {sources.length > MAX_AVATARS && (
        <span className="text-[9px] font-medium text-muted-foreground">+{sources.length - MAX_AVATARS}</span>
      )}
    </span>
  );
}
