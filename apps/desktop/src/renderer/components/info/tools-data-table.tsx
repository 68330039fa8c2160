/*
 * Shows tools in a table with their access, name and description. The columns are built once when
 * the module loads, so each render passes the same array, and the component adds only the defaults
 * that suit tools.
 */
import { Info_StatusBadge } from './info-badge.tsx';
import { Info_DataTable, type Info_DataTableProps } from './info-data-table.tsx';
import { remarkColumn, textColumn, ValueBadge } from './table-columns.tsx';

export type ToolPermission = 'allowed' | 'requires-permission';

export interface ToolRow {
  name: string;
  description: string;
  permission: ToolPermission;
}

/**
 * The `Record` type makes the compiler demand a text here for each new permission.
 */
const MEANINGS: Record<ToolPermission, string> = {
  allowed: 'Explore モードでも実行できます',
  'requires-permission': 'Explore モードでは実行できません',
};

/**
 * The description column passes null, which does not trigger the default dash, so a tool without a
 * description has a blank cell.
 */
const columns = [
  textColumn<ToolRow>({
    id: 'permission',
    title: 'Access',
    // Sorting and searching use this raw key, not the Japanese text in the badge's title.
    value: ({ permission }) => permission,
    cell: ({ permission }) => <Info_StatusBadge status={permission} title={MEANINGS[permission]} />,
    minSize: 80,
  }),
  textColumn<ToolRow>({
    id: 'name',
    title: 'Tool',
    value: ({ name }) => name,
    cell: ({ name }) => <ValueBadge text={name} />,
    minSize: 100,
  }),
  remarkColumn<ToolRow>({ id: 'description', title: 'Description', value: ({ description }) => description }, null),
];

export function ToolsDataTable({
  maxHeight = 400,
  ...props
}: Pick<Info_DataTableProps<ToolRow>, 'data' | 'loading' | 'error' | 'maxHeight' | 'className'>) {
  return <Info_DataTable {...props} columns={columns} maxHeight={maxHeight} emptyContent="No tools available" />;
}
