import { isRecord } from '@zorva-agent/core/utils';
import { type Fields, fieldsIn, listIn, parseJson, stringifyJson, textIn } from '../lib/json.ts';

export interface TableColumn {
  key: string;
  label: string;
  type?: string;
  align?: 'left' | 'center' | 'right';
}

export type TableRow = Fields;

export interface TableBlockData {
  title?: string;
  filename?: string;
  sheetName?: string;
  columns: TableColumn[];
  rows: TableRow[];
}

export type TableKind = 'datatable' | 'spreadsheet';

/** Reads the content of a table's code block. This content is either the table or the name of a file with its rows. */
export function readTableBody(code: string): (TableBlockData & { src?: string }) | undefined {
  const body = fieldsIn(parseJson(code));
  const src = textIn(body.src) || undefined;
  return src || (listIn(body.columns) && listIn(body.rows)) ? { ...readTable(body), src } : undefined;
}

/**
 * Combines the table in `body` with its file, whose content is `text`. The rows come from the file. Every other field
 * comes from the file only if `body` does not have it.
 */
export function withTableFile(
  body: TableBlockData,
  text: string,
  kind: TableKind,
): { table: TableBlockData } | { error: string } {
  const data = parseJson(text);
  if (data === undefined) return { error: 'Failed to parse data file as JSON' };
  if (!Array.isArray(data) && !isRecord(data)) return { error: `File does not contain valid ${kind} data` };
  const file = readTable(isRecord(data) ? data : { rows: data });
  const { title = file.title, filename = file.filename, sheetName = file.sheetName } = body;
  return {
    table: {
      title,
      filename,
      sheetName,
      columns: body.columns.length > 0 ? body.columns : file.columns,
      rows: file.rows,
    },
  };
}

/** Returns undefined for an empty cell. A cell is empty if it is missing, null or blank. */
export function cellValue(row: TableRow, { key }: TableColumn): unknown {
  const value = Object.hasOwn(row, key) ? row[key] : undefined;
  return value === null || textIn(value)?.trim() === '' ? undefined : value;
}

export function textForm(value: unknown): string {
  return typeof value === 'object' ? stringifyJson(value) : String(value ?? '');
}

/** Reads long integers as a bigint, because a number would round them. */
export function numericReading(value: unknown): number | bigint | undefined {
  if (typeof value === 'number' || typeof value === 'bigint') return value;
  if (typeof value === 'boolean') return Number(value);
  const text = textIn(value)?.trim() ?? '';
  if (/^-?\d{16,100}$/.test(text)) return BigInt(text);
  return /^[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i.test(text) && Number.isFinite(Number(text))
    ? Number(text)
    : undefined;
}

export function truthReading(value: unknown): boolean {
  return typeof value === 'string' ? !/^(false|no|0|)$/i.test(value.trim()) : Boolean(value);
}

export function dateReading(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined;
  // JavaScript reads a date without a time, such as "2026-01-30", as midnight in UTC. In America, this is still the day
  // before. So the local midnight is used.
  const isDateAlone = typeof value === 'string' && /^\d{4}(-\d\d){0,2}$/.test(value);
  const time = new Date(isDateAlone ? `${value}T00:00` : value).getTime();
  return Number.isNaN(time) ? undefined : time;
}

/** Returns the name of a column as in a spreadsheet, such as "A" for index 0 and "AA" for index 26. */
export function columnLetter(index: number): string {
  return (index < 26 ? '' : columnLetter(Math.floor(index / 26) - 1)) + String.fromCharCode(65 + (index % 26));
}

function readTable({ title, filename, sheetName, columns, rows }: Fields): TableBlockData {
  return {
    title: textIn(title),
    filename: textIn(filename),
    sheetName: textIn(sheetName),
    columns: (listIn(columns) ?? []).map(fieldsIn).map(readColumn),
    rows: (listIn(rows) ?? []).map(fieldsIn),
  };
}

function readColumn({ key, label, type, align }: Fields): TableColumn {
  const isAlignment = align === 'left' || align === 'center' || align === 'right';
  return {
    key: textForm(key ?? ''),
    label: textForm(label ?? key ?? ''),
    type: textIn(type),
    align: isAlignment ? align : undefined,
  };
}
