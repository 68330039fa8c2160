/*
 * Shows permission rows in a searchable table, with or without the type column. Both sets of
 * columns are built once when the module loads, and the component only chooses between them.
 */
import { FullscreenTable, type ReadyTableProps } from './fullscreen-table.tsx';
import { Info_StatusBadge } from './info-badge.tsx';
import type { PermissionRow } from './permission-rows.ts';
import { PatternBadge, remarkColumn, textColumn, ValueBadge } from './table-columns.tsx';

const columnsWithType = [
  textColumn<PermissionRow>({
    id: 'access',
    title: 'アクセス',
    value: ({ access }) => access,
    cell: ({ access }) => <Info_StatusBadge status={access} />,
    minSize: 80,
  }),
  textColumn<PermissionRow>({
    id: 'type',
    title: 'タイプ',
    value: ({ type }) => type,
    cell: ({ type }) => <ValueBadge text={type} className="capitalize" />,
    minSize: 80,
  }),
  textColumn<PermissionRow>({
    id: 'pattern',
    title: 'パターン',
    value: ({ pattern }) => pattern,
    cell: ({ pattern }) => <PatternBadge pattern={pattern} kind="permission" />,
    minSize: 100,
  }),
  remarkColumn<PermissionRow>({ id: 'comment', title: 'コメント', value: ({ comment }) => comment }),
];

/**
 * Depends on the id 'type' above. If that id changed, the column would stay visible despite
 * `hideTypeColumn`.
 */
const columnsWithoutType = columnsWithType.filter(({ id }) => id !== 'type');

/**
 * The caller can replace the title, since the props are spread after it, but not the columns or
 * texts that follow. The subtitle counts all rows, including those a search hides.
 */
export function PermissionsDataTable({
  hideTypeColumn,
  ...props
}: ReadyTableProps<PermissionRow> & { hideTypeColumn?: boolean }) {
  return (
    <FullscreenTable
      fullscreenTitle="権限"
      {...props}
      columns={hideTypeColumn ? columnsWithoutType : columnsWithType}
      placeholder="パターンを検索..."
      emptyContent="権限が設定されていません"
      subtitle={`${props.data.length}件のルール`}
    />
  );
}
