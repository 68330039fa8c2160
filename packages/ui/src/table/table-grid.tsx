/*
 * Draws a table either as a data table with sorting headers or as a sheet with column letters and
 * row numbers. The sorting, grouping and collapsed groups live in `view`: the grid reads them, and
 * clicks on headers go back to its toggle methods. The grid's own state is the number of portions
 * drawn so far, which grows when `EndMark` comes into view. Cell values pass through `cellValue`
 * and then `renderCell`, which asks `columnType` for the text and tone.
 */
import { ChevronDown, ChevronsUpDown, ChevronUp } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { useScrollFade } from '../lib/use-scroll-fade.ts';
import { Chevron } from '../ui/collapse.tsx';
import { columnType, type SortDirection } from './column-types.ts';
import type { RowGroup } from './grouping.ts';
import { cellValue, columnLetter, type TableColumn, type TableKind, type TableRow, textForm } from './table-data.ts';
import type { TableView } from './use-table-view.ts';

interface Props {
  kind: TableKind;
  columns: TableColumn[];
  view: TableView;
  /** The table is part of a text, and scrolls in a box of its own. */
  isInline?: boolean;
  emptyNote?: string;
}

/** The table starts with about this many cells, and draws as many more whenever the reader comes near the end. */
const CELLS_AT_A_TIME = 500;

/**
 * The class names are written out in full because Tailwind finds them by scanning the source.
 * Names put together at run time would get no styles.
 */
const ALIGNMENTS = { left: 'text-left', center: 'text-center', right: 'text-right' };
const TONES = { success: 'text-success-text', destructive: 'text-destructive-text', muted: 'text-muted-foreground' };
const TINTS = { success: 'bg-success/10', destructive: 'bg-destructive/10', muted: 'bg-foreground/5' };
const MARGIN = 'w-px bg-foreground-3 text-center text-[11px] font-normal text-muted-foreground select-none';
/**
 * Matches amounts that were written as text, such as "1,234.50" or "-12%". `SheetCell` removes
 * currency signs before the test, so "$1,200" matches as well.
 */
const WRITTEN_AMOUNT = /^-?[\d,]+(\.\d*)?%?$/;

export function TableGrid({ kind, columns, view, isInline, emptyNote = 'No rows' }: Props) {
  const { scrollRef, maskImage } = useScrollFade();
  // This survives a new sorting or grouping, so as many portions stay drawn as before.
  const [portions, setPortions] = useState(1);
  const isSheet = kind === 'spreadsheet';
  // Puts group headers and rows into one flat list, so that one slice can limit both. A collapsed
  // group adds its header but none of its rows.
  const lines =
    view.groups?.flatMap((group) => [
      { group },
      ...(view.collapsed.has(group.key) ? [] : group.rows.map((row) => ({ row }))),
    ]) ?? view.rows.map((row) => ({ row }));
  // With 10 columns, a portion is 500 / 10 = 50 lines. Tables with fewer than 5 columns count as
  // having 5, which limits a portion to 100 lines and avoids a division by zero without columns.
  const shown = lines.slice(0, portions * Math.ceil(CELLS_AT_A_TIME / Math.max(columns.length, 5)));

  return (
    <div
      ref={scrollRef}
      style={{ maskImage: isInline ? maskImage : undefined }}
      className={cn('overflow-auto bg-background outline-hidden', isInline && 'max-h-[400px]')}
      data-scrolls-itself={isInline ? undefined : true}
      tabIndex={isInline ? undefined : 0}
    >
      <table data-kind={kind} className="data-grid">
        <thead className="sticky top-0 bg-background">
          {isSheet ? <SheetHeader columns={columns} /> : <SortingHeader columns={columns} view={view} />}
        </thead>
        <tbody>
          {shown.map((line, index) =>
            'group' in line ? (
              <GroupHeader key={index} group={line.group} view={view} span={columns.length} />
            ) : (
              <tr key={index} className="hover:bg-foreground/2">
                {isSheet && (
                  <th scope="row" className={MARGIN}>
                    {index + 2}
                  </th>
                )}
                {columns.map((column, at) =>
                  isSheet ? (
                    <SheetCell key={at} row={line.row} column={column} />
                  ) : (
                    <DataCell key={at} row={line.row} column={column} />
                  ),
                )}
              </tr>
            ),
          )}
          {lines.length === 0 && !isSheet && (
            <tr>
              <td colSpan={columns.length} className="py-6 text-center text-muted-foreground">
                {emptyNote}
              </td>
            </tr>
          )}
        </tbody>
      </table>
      {shown.length < lines.length && <EndMark key={portions} onReach={() => setPortions(portions + 1)} />}
    </div>
  );
}

/**
 * Without a direction, a faint double arrow shows that the column can be sorted.
 */
export function SortIcon({ direction }: { direction?: SortDirection }) {
  const Icon = direction ? { asc: ChevronUp, desc: ChevronDown }[direction] : ChevronsUpDown;
  return <Icon className={cn('size-[12px] shrink-0', !direction && 'opacity-40')} />;
}

function SortingHeader({ columns, view }: Pick<Props, 'columns' | 'view'>) {
  return (
    <tr>
      {columns.map((column, index) => {
        // The direction also forms the `aria-sort` value: "asc" and "desc" plus "ending" give the
        // standard words "ascending" and "descending". An unsorted column leaves the attribute
        // out.
        const direction = view.directionOf(column);
        return (
          <th key={index} aria-sort={direction && `${direction}ending`} className={alignmentOf(column)}>
            <button
              type="button"
              className={cn(
                'focus-ring inline-flex cursor-pointer items-center gap-1 rounded-[4px] text-[12px] font-medium hover:text-foreground',
                !direction && 'text-muted-foreground',
              )}
              onClick={() => view.toggleSort(column)}
            >
              {column.label}
              <SortIcon direction={direction} />
            </button>
          </th>
        );
      })}
    </tr>
  );
}

/**
 * The labels take the place of row 1, as they would in a spreadsheet. That is why the body numbers
 * its first line, with index 0, as 2.
 */
function SheetHeader({ columns }: Pick<Props, 'columns'>) {
  return (
    <>
      <tr>
        <td className={cn(MARGIN, 'py-1')} />
        {columns.map((_, index) => (
          <th key={index} className={cn(MARGIN, 'w-auto py-1')}>
            {columnLetter(index)}
          </th>
        ))}
      </tr>
      <tr>
        <th scope="row" className={MARGIN}>
          1
        </th>
        {columns.map(({ label }, index) => (
          <th key={index} className="text-left font-semibold">
            {label}
          </th>
        ))}
      </tr>
    </>
  );
}

function GroupHeader({ group, view, span }: { group: RowGroup; view: TableView; span: number }) {
  const isOpen = !view.collapsed.has(group.key);
  // The label of a column can be an empty string, so `||` is needed to fall back to the key.
  const column = view.grouping?.column;
  return (
    <tr>
      <td colSpan={span} className="bg-foreground/3 p-0">
        <button
          type="button"
          aria-expanded={isOpen}
          className="focus-ring flex w-full cursor-pointer items-center gap-1.5 px-3 py-1.5 text-[12px] font-medium"
          onClick={() => view.toggleGroup(group.key)}
        >
          <Chevron isOpen={isOpen} />
          {column?.label || column?.key}: {group.label}{' '}
          <span className="font-normal text-muted-foreground">({group.rows.length})</span>
        </button>
      </td>
    </tr>
  );
}

function DataCell({ row, column }: { row: TableRow; column: TableColumn }) {
  return <td className={alignmentOf(column)}>{renderCell(cellValue(row, column), column.type)}</td>;
}

/** Shows amounts as in a data table, and all other values as they were written. */
function SheetCell({ row, column }: { row: TableRow; column: TableColumn }) {
  // An empty cell has the text "", which does not match `WRITTEN_AMOUNT`, so it is aligned to the
  // right only if its column holds amounts.
  const value = cellValue(row, column);
  const isFormula = column.type === 'formula';
  // Formulas have no unit of their own, so they borrow the number format. Types without a unit,
  // such as badge and boolean, become undefined here, and `renderCell` then writes their plain
  // text without a tone.
  const amountType = isFormula ? 'number' : columnType(column).unit && column.type;
  const isAmount =
    amountType || typeof value === 'number' || WRITTEN_AMOUNT.test(textForm(value).replace(/[$€£¥]/g, ''));
  return (
    <td className={cn(isAmount && 'text-right', isFormula && 'text-info-text')}>{renderCell(value, amountType)}</td>
  );
}

function renderCell(value: unknown, type?: string): ReactNode {
  // This check must come first, because the functions of a column type do not expect empty values.
  // Zero and false are not empty and are shown.
  if (value === undefined) return <span className="text-foreground/25">—</span>;
  const { text, tone: toneOf } = columnType({ type });
  const tone = toneOf?.(value);
  if (!tone) return text(value);
  return (
    <span
      className={cn(TONES[tone], type === 'badge' && ['rounded-full px-2 py-0.5 text-[11px] font-medium', TINTS[tone]])}
    >
      {text(value)}
    </span>
  );
}

function alignmentOf(column: TableColumn): string {
  // An alignment set on the column wins. Otherwise amounts go to the right, so that their digits
  // line up, and other types go to the left.
  return ALIGNMENTS[column.align ?? (columnType(column).unit ? 'right' : 'left')];
}

/**
 * The mark is 600px high and pulled up by the same height, so it covers the end of the content
 * without adding length. It therefore comes into view before the reader gets to the last line. The
 * grid gives it a new key per portion: the fresh observer reports its first state at once, so
 * loading continues even if the mark never left the view.
 */
function EndMark({ onReach }: { onReach: () => void }) {
  const watch = (mark: HTMLDivElement) => {
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && onReach(),
    );
    observer.observe(mark);
    // React calls the returned function when it detaches the ref, which stops the observer of a
    // removed mark.
    return () => observer.disconnect();
  };
  return <div ref={watch} className="pointer-events-none sticky left-0 -mt-[600px] h-[600px]" />;
}
