/*
 * Defines the table, spreadsheet and chart entries of the playground through defineCard. The
 * spreadsheet and the chart give a face function, while the data table keeps a filter and a sort
 * order and so renders SampleCard itself. Its rows are filtered, then sorted, and then reach
 * TableGrid inside a view object. The chart sends its numbers through withShares, from which both
 * layouts take the lengths of their bars.
 */
import { countOf } from '@zorva-agent/ui/lib/format.ts';
import { type SortDirection, sortRows } from '@zorva-agent/ui/table/column-types.ts';
import { cellValue, type TableBlockData, type TableColumn, textForm } from '@zorva-agent/ui/table/table-data.ts';
import { TableGrid } from '@zorva-agent/ui/table/table-grid.tsx';
import { useTableView } from '@zorva-agent/ui/table/use-table-view.ts';
import { ChartColumn, Search, Sheet, Table2 } from 'lucide-react';
import { useState } from 'react';
import { Input } from '@/components/ui/input.tsx';
import { select, text } from '../registry/define-entry.ts';
import { apiKeys, costSheet, regionalTargets, tableOf, teamSheet } from '../samples/tables.ts';
import { defineCard, SampleCard } from './define-card.tsx';
import { Caption, Frame } from './kit.tsx';

/**
 * The key order is the order of the bars, except that labels which look like whole numbers, such
 * as 2024, come first in ascending order, as in any JavaScript object.
 */
type Chart = Record<string, number>;

const BAR = 'bg-accent/70 transition-[width,height] duration-300';

/**
 * DataTableCard is read as soon as the module loads, which works because function declarations are
 * hoisted. An arrow function in a const further down would throw here.
 */
export const dataTableCard = defineCard<TableBlockData>({
  id: 'datatable',
  name: 'Data Table',
  description: 'Sortable & filterable table with typed columns (click headers to sort, use search to filter)',
  component: DataTableCard,
  props: { title: text('Sales by Region', 'Table title', 'Results') },
  mockData: () => tableOf({ name: ['Name'], value: ['Value'] }, [['Foo', 'Bar']]),
  variants: [
    {
      name: 'Sales Data',
      description: 'Revenue table with typed columns',
      props: { title: 'Sales by Region — Q1 2026', ...regionalTargets },
    },
    {
      name: 'API Keys',
      description: 'Configuration table with badge status',
      props: { title: 'API Keys', ...apiKeys },
    },
  ],
});

export const spreadsheetCard = defineCard<TableBlockData>({
  id: 'spreadsheet',
  name: 'Spreadsheet',
  description: 'Excel-style grid with column letters, row numbers, and formatted cells',
  face: (sheet) => ({
    icon: Sheet,
    title: sheet.filename,
    tag: sheet.sheetName,
    brandColor: { light: '#217346', dark: '#5BB381' },
    actions: { Copy: 'Copy', 'Export XLSX': 'Export XLSX', 'Open in App': 'Open' },
    body: <SheetGrid sheet={sheet} />,
  }),
  props: {
    filename: text('Q1_Revenue.xlsx', 'Filename', 'data.xlsx'),
    sheetName: text('Summary', 'Sheet name', 'Sheet1'),
  },
  mockData: () => tableOf({ a: ['Name'], b: ['Value'] }, [['Test', '123']]),
  variants: [
    { name: 'Revenue Sheet', description: 'Financial spreadsheet with formulas', props: costSheet },
    {
      name: 'Employee Directory',
      description: 'Text-heavy spreadsheet',
      props: { filename: 'Team_Directory.xlsx', sheetName: 'Engineering', ...teamSheet },
    },
  ],
});

export const chartCard = defineCard<{ title: string; chartType: 'bar' | 'column'; data: Chart }>({
  id: 'chart',
  name: 'Chart',
  description: 'Data visualization with bar/column charts',
  // The type allows two chart types, so one test for 'bar' is enough. A third would be drawn as
  // columns until it gets a branch.
  face: ({ title, chartType, data }) => ({
    icon: ChartColumn,
    title,
    tag: chartType,
    actions: { 'Copy Image': 'Copy image', 'Export SVG': 'Export SVG', 'Edit Data': 'Edit data' },
    body: chartType === 'bar' ? <Bars data={data} /> : <Columns data={data} />,
  }),
  props: {
    title: text('Revenue by Region', 'Chart title', 'Revenue'),
    chartType: select('bar', 'Chart type', { bar: 'Bar', column: 'Column' }),
  },
  mockData: () => ({ data: { A: 100, B: 200 } }),
  variants: [
    {
      name: 'Horizontal Bar',
      description: 'Revenue bars',
      props: { data: { Americas: 1200, Europe: 890, Asia: 650, Africa: 340 } },
    },
    {
      name: 'Vertical Column',
      description: 'Monthly data',
      props: {
        title: 'Monthly Active Users',
        chartType: 'column',
        data: { Sep: 12400, Oct: 14200, Nov: 13800, Dec: 15600, Jan: 17200 },
      },
    },
  ],
});

/**
 * A table with a filter, which the tables in a conversation do not have. A click on a header switches between ascending
 * and descending order, but never returns to the original order.
 */
function DataTableCard(table: TableBlockData) {
  const { title, columns } = table;
  const [filter, setFilter] = useState('');
  const [sort, setSort] = useState<{ column: TableColumn; direction: SortDirection }>();
  // A row passes when the text form of at least one cell contains the filter, regardless of case.
  // An empty filter is contained in every text, so it hides no row of a table that has columns.
  const passing = table.rows.filter((row) =>
    columns.some((column) => textForm(cellValue(row, column)).toLowerCase().includes(filter.toLowerCase())),
  );
  // Columns are compared by key, so the sort mark stays with its column even when the props bring
  // new column objects.
  const directionOf = ({ key }: TableColumn) => (sort?.column.key === key ? sort.direction : undefined);
  // The spread must come first, so that the filtered rows and the local sort replace what
  // useTableView returns under the same names.
  const view = {
    ...useTableView(table),
    rows: sort ? sortRows(passing, sort.column, sort.direction) : passing,
    directionOf,
    // The first click on a column finds no direction and gives 'asc', the second 'desc', the third
    // 'asc' again. Another column starts at 'asc', since one column is sorted at a time.
    toggleSort: (column: TableColumn) => setSort({ column, direction: directionOf(column) === 'asc' ? 'desc' : 'asc' }),
  };
  return (
    <SampleCard
      icon={Table2}
      title={title}
      tag={countOf(passing.length, 'row')}
      actions={{ Copy: 'Copy', 'Export CSV': 'Export CSV', 'Open Fullscreen': 'Fullscreen' }}
      body={
        <>
          <div className="relative">
            <Search className="absolute top-1/2 left-2.5 size-[14px] -translate-y-1/2 text-muted-foreground" />
            <Input
              aria-label="Filter rows"
              placeholder="Filter rows..."
              className="h-8 pl-8"
              value={filter}
              onChange={(event) => setFilter(event.target.value)}
            />
          </div>
          <Frame>
            <TableGrid kind="datatable" columns={columns} view={view} emptyNote="No matching rows" />
          </Frame>
        </>
      }
    />
  );
}

/**
 * Passes the view of useTableView on unchanged, without the filter and the local sort of
 * DataTableCard.
 */
function SheetGrid({ sheet }: { sheet: TableBlockData }) {
  return (
    <Frame>
      <TableGrid kind="spreadsheet" columns={sheet.columns} view={useTableView(sheet)} />
    </Frame>
  );
}

/**
 * The wrapper of each row has "display: contents", so its three children become cells of the one
 * grid and line up across the rows.
 */
function Bars({ data }: { data: Chart }) {
  return (
    <div className="grid grid-cols-[80px_1fr_48px] items-center gap-[8px] text-muted-foreground">
      {withShares(data).map(({ label, value, share }) => (
        <div key={label} className="contents">
          <span className="truncate">{label}</span>
          <div className="h-[24px] overflow-hidden rounded-[6px] bg-foreground/4">
            <div style={{ width: share }} className={`h-full ${BAR}`} />
          </div>
          <span className="text-right tabular-nums">{value}</span>
        </div>
      ))}
    </div>
  );
}

/**
 * The 20px of padding keep room for the value above its column, so the tallest column gets 120px
 * of the 140px. In the monthly sample, Sep has 12400 of 17200, about 72%, and is about 87px high.
 */
function Columns({ data }: { data: Chart }) {
  return (
    <div className="flex gap-[12px] text-center">
      {withShares(data).map(({ label, value, share }) => (
        <div key={label} className="min-w-0 flex-1">
          <div className="flex h-[140px] items-end pt-[20px]">
            <div style={{ height: share }} className={`relative w-full rounded-t-[6px] ${BAR}`}>
              <Caption className="absolute inset-x-0 bottom-full tabular-nums">{value}</Caption>
            </div>
          </div>
          <Caption className="mt-1 truncate">{label}</Caption>
        </div>
      ))}
    </div>
  );
}

/** Adds the length of each bar. The largest value has the full length, and values of zero or less have no bar. */
function withShares(data: Chart) {
  // Without data this is -Infinity, which is never used, as there are then no entries to map.
  const largest = Math.max(...Object.values(data));
  // A value above zero means that the largest is above zero too, so nothing is divided by zero.
  // With 1200 as the largest, 340 becomes about 28.3%.
  return Object.entries(data).map(([label, value]) => ({
    label,
    value,
    share: `${value > 0 ? (value / largest) * 100 : 0}%`,
  }));
}
