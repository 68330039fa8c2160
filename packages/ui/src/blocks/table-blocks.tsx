/*
 * Shows a table whose rows are in the block's text or in a file that the text names. `TableBlock`
 * parses the text, reads the file if there is one, and chooses between the table, a note and the
 * fallback. `Table` then draws the grid inline and in an overlay, and both grids share one view.
 */
import { useMemo, useState } from 'react';
import { usePlatform } from '../context/platform.tsx';
import { countOf } from '../lib/format.ts';
import { useFile } from '../lib/use-file.ts';
import { DataTableOverlay } from '../overlay/data-table-overlay.tsx';
import { readTableBody, type TableBlockData, type TableKind, withTableFile } from '../table/table-data.ts';
import { TableGrid } from '../table/table-grid.tsx';
import { TableControlsMenu, TableExportMenu } from '../table/table-menus.tsx';
import { useTableView } from '../table/use-table-view.ts';
import { BlockFrame, Note } from '../ui/block-frame.tsx';
import { FullscreenButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import type { RichBlockProps } from './rich-block-props.ts';

/**
 * A table with more columns can only be exported. Showing it would slow down the page, because each visible row is
 * drawn with all its cells.
 */
const MAX_COLUMNS = 300;

export function MarkdownDatatableBlock(props: RichBlockProps) {
  return <TableBlock kind="datatable" {...props} />;
}

export function MarkdownSpreadsheetBlock(props: RichBlockProps) {
  return <TableBlock kind="spreadsheet" {...props} />;
}

function TableBlock({ kind, code, fallback }: RichBlockProps & { kind: TableKind }) {
  const body = useMemo(() => readTableBody(code), [code]);
  const { content, error, isLoading } = useFile(body?.src, usePlatform().onReadFile, 'Failed to read data file');
  // Memoized so that `Table` gets the same table object at each render until the text, the file or
  // the kind changes.
  const loaded = useMemo(
    () => (body && content !== undefined ? withTableFile(body, content, kind) : undefined),
    [body, content, kind],
  );

  if (!body) return fallback;
  // The body already holds the whole table. The hooks above have run anyway, with no path to read.
  if (!body.src) return <Table kind={kind} table={body} />;
  if (loaded && 'table' in loaded) return <Table kind={kind} table={loaded.table} />;
  // A file that was read but gave no table has its own error, which comes before the reading
  // error.
  const failure = loaded?.error ?? error;
  // Nothing was read, nothing failed and nothing is loading, so no note would fit.
  if (!failure && !isLoading) return fallback;
  return (
    <BlockFrame title={captionOf(body, kind)}>
      <Note isError={!isLoading}>{failure ?? 'Loading data...'}</Note>
    </BlockFrame>
  );
}

function Table({ kind, table }: { kind: TableKind; table: TableBlockData }) {
  const view = useTableView(table);
  const [isFullscreen, setFullscreen] = useState(false);
  const { columns, rows, filename, sheetName } = table;
  const isSheet = kind === 'spreadsheet';
  const caption = captionOf(table, kind);
  // The buttons stay visible once the table is sorted or grouped. Otherwise they get the hover
  // class.
  const visibility = (view.sort ?? view.grouping) ? undefined : SHOWN_ON_HOVER;

  // Exactly 300 columns are still drawn. Above that, the export menu moves into the header,
  // because the overlay that normally holds it is not drawn either.
  if (columns.length > MAX_COLUMNS) {
    return (
      <BlockFrame title={caption} actions={<TableExportMenu columns={columns} rows={rows} filename={caption} />}>
        <Note>{columns.length} 列は多すぎるため、表示できません</Note>
      </BlockFrame>
    );
  }
  // Sorting or grouping inline also shows in the overlay, because both grids get the same `view`.
  // A spreadsheet has no controls menu, and its export is named after the file, then the sheet,
  // then the caption.
  return (
    <BlockFrame
      title={caption}
      actions={
        <>
          {!isSheet && <TableControlsMenu table={table} view={view} className={visibility} />}
          <FullscreenButton className={visibility} onClick={() => setFullscreen(true)} />
        </>
      }
    >
      <TableGrid kind={kind} columns={columns} view={view} isInline />
      <DataTableOverlay
        isOpen={isFullscreen}
        onClose={() => setFullscreen(false)}
        title={caption}
        subtitle={countOf(rows.length, 'row') + (isSheet ? ` × ${countOf(columns.length, 'col')}` : '')}
        headerActions={
          <>
            {!isSheet && <TableControlsMenu table={table} view={view} />}
            <TableExportMenu columns={columns} rows={rows} filename={(isSheet && (filename || sheetName)) || caption} />
          </>
        }
      >
        <TableGrid kind={kind} columns={columns} view={view} />
      </DataTableOverlay>
    </BlockFrame>
  );
}

function captionOf({ title, filename, sheetName }: TableBlockData, kind: TableKind): string {
  // The dash appears only between two names: "a.xlsx" and "Q1" give "a.xlsx — Q1", while "Q1"
  // alone stays "Q1". A spreadsheet's `title` is not used.
  return kind === 'datatable'
    ? title || 'Data Table'
    : [filename, sheetName].filter(Boolean).join(' — ') || 'Spreadsheet';
}
