/*
 * Turns the type of a column into the rules for its cells: their text, tone, sortable number, unit
 * and workbook style. `columnType` finds the entry in one lookup table, whose entries are
 * assembled from `amount`, `byTone`, `badgeTone` and the plain `TEXT` entry. The grid, the
 * grouping and `sortRows` then use the parts they need. A missing part has a meaning too: without
 * `unit`, for example, a column is not treated as amounts.
 */
import {
  cellValue,
  dateReading,
  numericReading,
  type TableColumn,
  type TableRow,
  textForm,
  truthReading,
} from './table-data.ts';

type Tone = 'success' | 'destructive' | 'muted';

/** Indices into the workbook's list of cell formats. */
export const XLSX_STYLE = {
  DEFAULT: 0,
  CURRENCY: 1,
  PERCENT_POS: 2,
  PERCENT_NEG: 3,
  PERCENT_ZERO: 4,
  NUMBER: 5,
  BOLD: 6,
  BOOL_YES: 7,
  BOOL_NO: 8,
  BADGE_SUCCESS: 9,
  BADGE_ERROR: 10,
  BADGE_DEFAULT: 11,
} as const;

/** Everything that depends on a column's type. These functions never receive an empty value. */
interface ColumnType {
  text: (value: unknown) => string;
  tone?: (value: unknown) => Tone | undefined;
  /** Returns the number by which a value is sorted and grouped. */
  reading?: (value: unknown) => number | bigint | undefined;
  /**
   * How the name of a group shows an amount, such as "$1.5K" or "30%". The `factor` 100 turns the share 0.3 into 30.
   * Only set for types whose values are amounts.
   */
  unit?: { prefix: string; suffix: string; factor: number };
  workbookStyle: (tone?: Tone) => number;
}

export type SortDirection = 'asc' | 'desc';

const DOLLARS = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 0 });
/**
 * Writes 0.256 as "+25.6%" and 12.5 as "+1250.0%". The sign setting would also turn zero into
 * "+0.0%", so the percent type writes zero itself.
 */
const PERCENT = new Intl.NumberFormat('en-US', {
  style: 'percent',
  minimumFractionDigits: 1,
  signDisplay: 'always',
  useGrouping: false,
});
const NUMBER = new Intl.NumberFormat();

const TEXT: ColumnType = { text: textForm, workbookStyle: () => XLSX_STYLE.DEFAULT };

const COLUMN_TYPES: Record<string, ColumnType> = {
  number: { ...amount(NUMBER.format), workbookStyle: () => XLSX_STYLE.NUMBER },
  currency: { ...amount(DOLLARS.format, { prefix: '$' }), workbookStyle: () => XLSX_STYLE.CURRENCY },
  percent: {
    ...amount((share) => (Number(share) === 0 ? '0.0%' : PERCENT.format(share)), { suffix: '%', factor: 100 }),
    // The sign of the number picks the key: -0.2 gives -1 and so "destructive". Zero and
    // unreadable values (NaN) match no key, so they have no tone.
    tone: (value) =>
      ({ 1: 'success' as const, '-1': 'destructive' as const })[Math.sign(Number(numericReading(value)))],
    workbookStyle: byTone(XLSX_STYLE.PERCENT_POS, XLSX_STYLE.PERCENT_NEG, XLSX_STYLE.PERCENT_ZERO),
  },
  boolean: {
    text: (value) => (truthReading(value) ? 'Yes' : 'No'),
    tone: (value) => (truthReading(value) ? 'success' : 'muted'),
    reading: (value) => Number(truthReading(value)),
    workbookStyle: (tone) => (tone === 'success' ? XLSX_STYLE.BOOL_YES : XLSX_STYLE.BOOL_NO),
  },
  badge: {
    ...TEXT,
    tone: badgeTone,
    workbookStyle: byTone(XLSX_STYLE.BADGE_SUCCESS, XLSX_STYLE.BADGE_ERROR, XLSX_STYLE.BADGE_DEFAULT),
  },
  date: { ...TEXT, reading: dateReading },
  formula: { ...TEXT, workbookStyle: () => XLSX_STYLE.NUMBER },
};

export function columnType({ type = '' }: Pick<TableColumn, 'type'>): ColumnType {
  // The own-property check keeps a type such as "constructor" from finding a member that every
  // object inherits. Unknown and missing types are handled as text.
  return (Object.hasOwn(COLUMN_TYPES, type) && COLUMN_TYPES[type]) || TEXT;
}

/**
 * Sorts the rows in either direction. Values that the column's type cannot read come after all others, and empty cells
 * come last.
 */
export function sortRows(rows: TableRow[], column: TableColumn, direction: SortDirection): TableRow[] {
  // Types without a reading, such as badge, still sort real numbers by size. Numeric strings in
  // such columns are compared as text, so "10" comes before "9".
  const { reading = (value) => (typeof value === 'number' || typeof value === 'bigint' ? value : undefined) } =
    columnType(column);
  const { compare } = new Intl.Collator();
  const sign = direction === 'asc' ? 1 : -1;
  // Computes the keys once per row rather than in each comparison. The rank is 0 for a readable
  // value, 1 for an unreadable one such as "n/a" in a number column, and 2 for an empty cell.
  const keyed = rows.map((row) => {
    const value = cellValue(row, column);
    const number = value === undefined ? undefined : reading(value);
    return { row, number, text: textForm(value), rank: Number(value === undefined) + Number(number === undefined) };
  });
  keyed.sort((a, b) => {
    // The rank is not multiplied by the sign, so empty cells stay last when the direction is
    // reversed.
    if (a.number === undefined || b.number === undefined) return a.rank - b.rank || sign * compare(a.text, b.text);
    // Compares instead of subtracting, because subtracting a bigint from a number throws an error.
    return sign * (Number(a.number > b.number) - Number(a.number < b.number));
  });
  return keyed.map(({ row }) => row);
}

/**
 * A value that cannot be read as a number, such as "n/a", keeps its own text.
 */
function amount(format: (number: number | bigint) => string, unit?: Partial<ColumnType['unit']>) {
  const text = (value: unknown) => {
    const number = numericReading(value);
    return number === undefined ? textForm(value) : format(number);
  };
  return { text, reading: numericReading, unit: { prefix: '', suffix: '', factor: 1, ...unit } };
}

function badgeTone(value: unknown): Tone {
  const text = textForm(value).toLowerCase();
  if (['active', 'passing', 'success', 'done'].includes(text)) return 'success';
  return ['revoked', 'failed', 'error'].includes(text) ? 'destructive' : 'muted';
}

/**
 * A missing tone counts as muted, which is how a zero percentage gets the `other` style.
 */
function byTone(success: number, destructive: number, other: number): ColumnType['workbookStyle'] {
  return (tone) => ({ success, destructive, muted: other })[tone ?? 'muted'];
}
