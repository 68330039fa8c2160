import { Check, Plus } from 'lucide-react';
import { LabelIcon } from '@/components/entities/label-icon.tsx';
import { StatusGlyph } from '@/components/entities/session-statuses.tsx';
import type { FreeFormInputProps } from '../composer-props.ts';
import { type InlineMenu, type MenuRow, signPattern } from './inline-menu.ts';
import { filterItems, filterSessionStatuses, offeredLabels } from './label-items.ts';

interface LabelMenuOptions extends Pick<
  FreeFormInputProps,
  'labels' | 'sessionLabels' | 'onLabelAdd' | 'onLabelCreate' | 'currentSessionStatus'
> {
  statuses: readonly { id: string; label: string }[];
  onStatusChange(statusId: string): void;
}

/**
 * Matches queries that are not meant as the name of a new label, so that Enter sends the message. These are issue
 * numbers, such as "#12", and parts of Japanese sentences. Japanese has no spaces between words, and only a space would
 * close the menu.
 */
const NO_NAME = /^\d+(?![\w/-])|を|です|ます|ました|て(?:$|ください|下さい)/;

/** The "#" menu. It offers the session's status and its labels. */
export function labelMenu(options: LabelMenuOptions): InlineMenu {
  const { labels = [], sessionLabels = [], statuses, currentSessionStatus, onLabelCreate } = options;

  function rows(query: string): MenuRow[] {
    const states = filterSessionStatuses(statuses, query);
    const items = filterItems(offeredLabels(labels, sessionLabels), query);
    const hasBoth = states.length > 0 && items.length > 0;
    const found = [
      ...states.map(({ id, label }) => ({
        key: `status ${id}`,
        section: hasBoth ? 'ステータス' : undefined,
        content: (
          <>
            <StatusGlyph statusId={id} />
            <span className="flex-1 truncate">{label}</span>
            {id === currentSessionStatus && <Check aria-label="選択中" className="size-3.5" />}
          </>
        ),
        onChoose: () => options.onStatusChange(id),
      })),
      ...items.map(({ label, config, ancestors }) => ({
        key: `label ${config.id}`,
        section: hasBoth ? 'ラベル' : undefined,
        content: (
          <>
            <LabelIcon label={config} size="lg" />
            <span className="truncate">
              <span className="text-muted-foreground">{ancestors.map((name) => `${name} / `)}</span>
              {label}
            </span>
          </>
        ),
        onChoose: () => options.onLabelAdd?.(config.id),
      })),
    ];
    if (found.length > 0 || !onLabelCreate || NO_NAME.test(query)) return found;
    const content = (
      <>
        <Plus className="size-3.5 text-muted-foreground" />
        新しいラベルを追加
      </>
    );
    return [{ key: 'add', content, onChoose: () => onLabelCreate(query && `Add new label ${query}`) }];
  }

  return {
    name: 'ステータスとラベル',
    pattern: signPattern('#', '/／-'),
    className: 'max-w-[260px] min-w-[200px]',
    rows,
  };
}
