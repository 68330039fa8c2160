/*
 * Shows labels as a tree whose rows open and close. FullscreenTable finds the children of a row
 * through getSubRows, and the name cell turns the row's depth and state into an indent and a
 * toggle button.
 */
import type { LabelConfig } from '@zorva-agent/core';
import { flattenLabels } from '@zorva-agent/shared/labels';
import { ChevronRight } from 'lucide-react';
import { LabelIcon } from '@/components/entities/label-icon.tsx';
import type { ColumnDef, Row } from '@/components/ui/data-table.tsx';
import { FullscreenTable, type ReadyTableProps } from './fullscreen-table.tsx';
import { textColumn, ValueBadge } from './table-columns.tsx';

/**
 * An empty list counts as no children. The icon and the table both use this function, so they
 * agree on which labels are parents.
 */
const getSubRows = ({ children }: LabelConfig) => (children?.length ? children : undefined);

/**
 * The colour column has a cell but no value, so a search without a fixed column skips it.
 */
const columns: ColumnDef<LabelConfig>[] = [
  {
    id: 'color',
    header: 'カラー',
    cell: ({ row: { original } }) => <LabelIcon label={original} hasChildren={!!getSubRows(original)} />,
    minSize: 60,
    maxSize: 60,
  },
  textColumn({
    id: 'name',
    title: '名前',
    value: ({ name }) => name,
    cell: (_, row) => <ExpandableNameCell row={row} />,
    fillWidth: true,
  }),
  textColumn({
    id: 'valueType',
    title: 'タイプ',
    value: ({ valueType }) => valueType,
    cell: ({ valueType }) => <ValueBadge text={valueType} className="capitalize" />,
  }),
];

/** `data` contains the top-level labels. */
export function LabelsDataTable(props: ReadyTableProps<LabelConfig>) {
  // The subtitle counts the flattened labels, not the visible rows, so closing a row or searching
  // does not change it.
  return (
    <FullscreenTable
      fullscreenTitle="ラベル"
      {...props}
      columns={columns}
      getSubRows={getSubRows}
      placeholder="ラベルを検索..."
      emptyContent="ラベルが設定されていません"
      subtitle={`${flattenLabels(props.data).length}件のラベル`}
    />
  );
}

/**
 * Each level adds 16px to a base of 10px, so a top-level name starts at 10px and one two levels
 * down at 42px. Rows without children get a spacer as wide as the button, which keeps names of the
 * same level aligned. The arrow turns through aria-expanded, so that attribute also controls the
 * look.
 */
function ExpandableNameCell({ row }: { row: Row<LabelConfig> }) {
  const { name } = row.original;
  return (
    <div className="flex w-0 min-w-full items-center gap-1.5" style={{ paddingLeft: row.depth * 16 + 10 }}>
      {row.getCanExpand() ? (
        <button
          type="button"
          aria-label={`${name}の子ラベル`}
          aria-expanded={row.getIsExpanded()}
          className="focus-ring group/toggle grid size-[16px] shrink-0 place-items-center rounded-sm text-muted-foreground hover:bg-foreground/5"
          onClick={() => row.toggleExpanded()}
        >
          <ChevronRight className="size-[12px] transition-transform duration-150 group-aria-expanded/toggle:rotate-90" />
        </button>
      ) : (
        <span className="w-[16px] shrink-0" />
      )}
      <span className="truncate">{name}</span>
    </div>
  );
}
