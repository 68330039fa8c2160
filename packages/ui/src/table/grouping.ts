import { extent, tickStep } from 'd3-array';
import { columnType } from './column-types.ts';
import { cellValue, type TableColumn, type TableRow, textForm } from './table-data.ts';

export interface GroupOption {
  label: string;
  /**
   * How the rows are grouped: "exact" for equal values, a period such as "month", or the size of a range of numbers,
   * such as "100".
   */
  value: string;
}

export interface RowGroup {
  key: string;
  label: string;
  rows: TableRow[];
}

const EXACT = 'exact';

const DAY_MS = 86_400_000;
const TWO_MONTHS = 60 * DAY_MS;
const TWO_YEARS = 730 * DAY_MS;
const BUCKET_COUNTS = [3, 5, 8, 15];
const MAGNITUDES = [
  [1e9, 'B'],
  [1e6, 'M'],
  [1e3, 'K'],
] as const;

const PERIODS: { label: string; value: string; suits: (span: number) => boolean; name: (date: Date) => string }[] = [
  {
    label: 'Hour',
    value: 'hour',
    suits: (span) => span < TWO_YEARS,
    name: (date) => `${date.toLocaleDateString()} ${date.getHours()}:00`,
  },
  { label: 'Day', value: 'day', suits: () => true, name: (date) => date.toLocaleDateString() },
  {
    label: 'Month',
    value: 'month',
    suits: (span) => span >= TWO_MONTHS,
    name: (date) => date.toLocaleDateString(undefined, { month: 'long', year: 'numeric' }),
  },
  { label: 'Year', value: 'year', suits: (span) => span >= TWO_YEARS, name: (date) => String(date.getFullYear()) },
];

/** The ways to group a column. Returns none if the column can only be grouped by equal texts. */
export function groupOptions(rows: TableRow[], column: TableColumn): GroupOption[] {
  const { reading, unit } = columnType(column);
  if (!reading || (!unit && column.type !== 'date')) return [];
  const numbers = rows.map((row) => Number(reading(cellValue(row, column)))).filter(Number.isFinite);
  const [least = 0, greatest = 0] = extent(numbers);
  if (!unit)
    return PERIODS.filter(({ suits }) => numbers.length < 2 || suits(greatest - least)).map(({ label, value }) => ({
      label,
      value,
    }));

  if (least === greatest) return [];
  const sizes = new Set(BUCKET_COUNTS.map((count) => rounded(tickStep(least, greatest, count))));
  const buckets = [...sizes].map((size) => ({ label: amountLabel(size, column), value: String(size) }));
  return [{ label: 'Exact', value: EXACT }, ...buckets];
}

/** Returns the groups in the order of their first rows. Without a mode, rows with equal texts form a group. */
export function groupRows(rows: TableRow[], column: TableColumn, mode?: string): RowGroup[] {
  const groups = new Map<string, RowGroup>();
  for (const row of rows) {
    const { label, key = label } = groupOf(cellValue(row, column), column, mode);
    const group = groups.get(key) ?? { key, label, rows: [] };
    groups.set(key, group);
    group.rows.push(row);
  }
  return [...groups.values()];
}

/** Shortens a number only if this loses no digits: 1500 becomes 1.5K, but 2015 stays 2015. */
export function formatCompactNumber(number: number): string {
  const [size, letter] = MAGNITUDES.find(([least]) => Math.abs(number) >= least) ?? [1, ''];
  const scaled = String(rounded(number / size));
  return /\.\d\d/.test(scaled) && number.toString().length <= scaled.length + 1 ? String(number) : scaled + letter;
}

function groupOf(value: unknown, column: TableColumn, mode?: string): { label: string; key?: string } {
  if (value === undefined) return { label: '—' };
  const { reading, unit } = columnType(column);
  const number = mode ? reading?.(value) : undefined;
  if (number === undefined) return { label: textForm(value) };
  if (!unit)
    return {
      label: PERIODS.find((period) => period.value === mode)?.name(new Date(Number(number))) ?? textForm(value),
    };

  if (mode === EXACT) {
    const label = unit.factor === 1 ? number.toLocaleString() : (Number(number) * unit.factor).toFixed(1);
    return { label: unit.prefix + label + unit.suffix };
  }
  const size = Number(mode);
  const bucket = Math.floor(rounded(Number(number) / size));
  return {
    key: `bucket ${bucket}`,
    label: `${amountLabel(bucket * size, column)}–${amountLabel((bucket + 1) * size, column)}`,
  };
}

function amountLabel(number: number, column: TableColumn): string {
  const { prefix = '', suffix = '', factor = 1 } = columnType(column).unit ?? {};
  return prefix + formatCompactNumber(rounded(number * factor)) + suffix;
}

/** Removes the rounding error of binary fractions. For example, 0.15 / 0.05 gives a little less than 3. */
function rounded(number: number): number {
  return Number(number.toPrecision(15));
}
