/*
 * Describes the rows of the sidebar as a tree, built from the statuses, labels and views of the
 * workspace. The small builders turn one config each into a row with an id, an icon, a click
 * handler and a menu, and `buildSidebarItems` puts these below the fixed sections. `visibleRows`
 * then flattens the tree into the order on the screen. Nothing here reads the current counts or
 * the current view, so the tree can stay the same while those change.
 */
import { type LabelConfig, SOURCE_TYPES, type SourceType, type StatusConfig, type ViewConfig } from '@zorva-agent/core';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import { Archive, Bot, CheckCircle2, DatabaseZap, Flag, Inbox, Layers, Settings, Tag, Zap } from 'lucide-react';
import type { ReactNode } from 'react';
import { ANY_ID } from '@/atoms/session-filter.ts';
import { LabelIcon, LabelValueTypeIcon } from '@/components/entities/label-icon.tsx';
import { StatusGlyph } from '@/components/entities/session-statuses.tsx';
import { navigate, routes, type Route } from '@/lib/navigate.ts';
import { SOURCE_TYPE_LOOKS } from '../source-types.ts';
import { showWhatsNew, WhatsNewIcon } from '../whats-new.tsx';
import { labelRowId, sourceRowId, statusRowId, viewRowId } from './sidebar-ids.ts';
import type { SidebarContextMenuConfig } from './sidebar-menu.tsx';

export type SidebarItem = LinkItem | SeparatorItem;

/**
 * Divides two groups of rows. It cannot get the focus, so `visibleRows` leaves it out.
 */
export interface SeparatorItem {
  id: string;
  type: 'separator';
}

/**
 * Describes a row of the sidebar, except for its count and its highlight. These change far more often, so the row's
 * component reads them itself.
 */
export interface LinkItem {
  id: string;
  title: string;
  icon: ReactNode;
  afterTitle?: ReactNode;
  /** When the row shows its count. */
  count?: 'always' | 'unless-zero';
  /** Without this, a click opens or closes the section. */
  onClick?: () => void;
  /** The rows below this one. They make this row a section. */
  items?: LinkItem[];
  /** Set if the rows below are statuses, which the user can reorder by dragging. */
  sortable?: boolean;
  compact?: boolean;
  dataTutorial?: string;
  contextMenu?: SidebarContextMenuConfig;
}

/**
 * Only separators have a `type`, so its presence is enough to tell the two apart. A field of that
 * name on `LinkItem` would break this check.
 */
export const isSeparatorItem = (item: SidebarItem): item is SeparatorItem => 'type' in item;

/**
 * The order of the array is the order on the screen. The ids written out here must match those in
 * `createSessionCounter`, `sidebarCountsAtom` and `currentRowId`, because they link a row to its
 * count and its highlight. `nav:states` has no `onClick`, so a click on it opens or closes the
 * section.
 */
export function buildSidebarItems(statuses: StatusConfig[], labels: LabelConfig[], views: ViewConfig[]): SidebarItem[] {
  const { view } = routes;
  return [
    {
      id: 'nav:allSessions',
      title: 'すべてのセッション',
      icon: <Inbox />,
      count: 'always',
      onClick: open(view.allSessions()),
    },
    { id: 'nav:flagged', title: 'フラグ付き', icon: <Flag />, count: 'always', onClick: open(view.flagged()) },
    {
      id: 'nav:states',
      title: 'ステータス',
      icon: <CheckCircle2 />,
      contextMenu: { type: 'status' },
      sortable: true,
      items: statuses.map(statusItem),
    },
    {
      id: 'nav:labels',
      title: 'ラベル',
      icon: <Tag />,
      onClick: open(view.label(ANY_ID)),
      contextMenu: { type: 'labels' },
      items: buildLabelSidebarItems(labels),
    },
    {
      id: 'nav:views',
      title: 'ビュー',
      icon: <Layers />,
      onClick: open(view.view(ANY_ID)),
      contextMenu: { type: 'views' },
      items: views.map(viewItem),
    },
    {
      id: 'nav:archived',
      title: 'アーカイブ',
      icon: <Archive />,
      count: 'unless-zero',
      onClick: open(view.archived()),
    },
    { id: 'separator:chats-sources', type: 'separator' },
    {
      id: 'nav:sources',
      title: 'ソース',
      icon: <DatabaseZap />,
      count: 'always',
      onClick: open(view.sources()),
      contextMenu: { type: 'sources' },
      dataTutorial: 'sources-nav',
      items: SOURCE_TYPES.map(sourceTypeItem),
    },
    {
      id: 'nav:skills',
      title: 'スキル',
      icon: <Zap />,
      count: 'always',
      onClick: open(view.skills()),
      contextMenu: { type: 'skills' },
    },
    { id: 'nav:agents', title: 'エージェント', icon: <Bot />, onClick: open(view.agents()) },
    { id: 'separator:skills-settings', type: 'separator' },
    { id: 'nav:settings', title: '設定', icon: <Settings />, onClick: open(view.settings('app')) },
    { id: 'nav:whats-new', title: '最新情報', icon: <WhatsNewIcon />, onClick: () => void showWhatsNew() },
  ];
}

/** Returns the visible rows from top to bottom. The arrow keys move through them in this order. */
export function visibleRows(items: SidebarItem[], collapsedIds: string[]): LinkItem[] {
  // A separator adds no row, an open section adds itself and the visible rows below it, and
  // everything else adds only itself. A section with three plain rows therefore gives four rows
  // when it is open and one when it is collapsed.
  return items.flatMap((item) => {
    if (isSeparatorItem(item)) return [];
    return item.items && !collapsedIds.includes(item.id) ? [item, ...visibleRows(item.items, collapsedIds)] : item;
  });
}

/**
 * Returns a handler instead of navigating at once, because the rows are built long before a click.
 */
function open(route: Route): () => void {
  return () => navigate(route);
}

/**
 * The menu's config carries no status id, so the menu of a status is the same as that of the
 * heading.
 */
function statusItem({ id, label }: StatusConfig): LinkItem {
  return {
    id: statusRowId(id),
    title: label,
    icon: <StatusGlyph statusId={id} className="size-[14px]" />,
    count: 'always',
    onClick: open(routes.view.state(id)),
    contextMenu: { type: 'status' },
  };
}

function buildLabelSidebarItems(labels: LabelConfig[]): LinkItem[] {
  // Sorts each level on its own and ignores case, so children stay below their parent. Statuses
  // and views keep the order of their configs.
  return labels.map(labelItem).toSorted((a, b) => a.title.toLowerCase().localeCompare(b.title.toLowerCase()));
}

/**
 * A label without children gets no `items` at all, because even an empty array would make
 * `visibleRows` treat it as a section. Children go back through `buildLabelSidebarItems`, so
 * labels can be nested to any depth.
 */
function labelItem(label: LabelConfig): LinkItem {
  const { id, name, valueType, children = [] } = label;
  return {
    id: labelRowId(id),
    title: name,
    icon: (
      <span className="flex">
        <LabelIcon label={label} size="md" hasChildren={children.length > 0} />
      </span>
    ),
    afterTitle: valueType && (
      <Hint label={`This label can have a ${valueType} value`}>
        <span className="flex">
          <LabelValueTypeIcon valueType={valueType} size={10} />
        </span>
      </Hint>
    ),
    count: 'unless-zero',
    compact: true,
    onClick: open(routes.view.label(id)),
    contextMenu: { type: 'labels', labelId: id },
    items: children.length > 0 ? buildLabelSidebarItems(children) : undefined,
  };
}

/**
 * Describes the row of a view. It has no count, because the page would have to evaluate the expression of every view
 * for all sessions after each change of a session.
 */
function viewItem(view: ViewConfig): LinkItem {
  return {
    id: viewRowId(view.id),
    title: view.name,
    icon: (
      <span className="flex">
        <LabelIcon label={view} size="md" />
      </span>
    ),
    compact: true,
    onClick: open(routes.view.view(view.id)),
    contextMenu: { type: 'views', viewId: view.id },
  };
}

/**
 * The row exists even if the workspace has no source of this type. It then shows 0, because its
 * count is `always`.
 */
function sourceTypeItem(sourceType: SourceType): LinkItem {
  const { name, Icon } = SOURCE_TYPE_LOOKS[sourceType];
  return {
    id: sourceRowId(sourceType),
    title: name,
    icon: <Icon />,
    count: 'always',
    onClick: open(routes.view.sources({ type: sourceType })),
    contextMenu: { type: 'sources', sourceType },
  };
}
