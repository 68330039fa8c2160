/*
 * Checks what a user sees of a table: cell text, sort order, group labels, grouping choices, rows
 * loaded from a file, copied text and the finished workbook. Single-column tables come from
 * `column` and `rowsOf`, whose shared key `v` ties the values to the column. The real functions
 * run without mocks, and only the time zone is stubbed. The workbook test unzips the bytes and
 * compares the raw XML, so a change to the markup or the style numbers shows up here.
 */
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, expect, test, vi } from 'vitest';
import { columnType, sortRows } from './column-types.ts';
import { tableToCsv, tableToMarkdown } from './export.ts';
import { groupOptions, groupRows } from './grouping.ts';
import { columnLetter, withTableFile } from './table-data.ts';
import { buildWorkbook } from './workbook.ts';

const column = (type?: string, key = 'v') => ({ key, label: key, type });
const rowsOf = (values: unknown[]) => values.map((v) => ({ v }));

afterEach(() => vi.unstubAllEnvs());

// The long number lies beyond 2^53, so it keeps its digits only if it never passes through a
// float. The type `constructor` is a property that plain objects inherit: an unguarded lookup by
// type would find that function instead of falling back to JSON text.
test.each([
  ['currency', -1200.5, '-$1,201'],
  ['currency', '1,200', '1,200'],
  ['percent', 0.152, '+15.2%'],
  ['percent', 0, '0.0%'],
  ['percent', -0.00001, '-0.0%'],
  ['boolean', 'False', 'No'],
  ['number', '1234567890123456789', 1234567890123456789n.toLocaleString()],
  ['constructor', { a: 1 }, '{"a":1}'],
])('a %s cell of %s', (type, value, text) => expect(columnType({ type }).text(value)).toBe(text));

test("rows are sorted by their values as the column's type reads them, with empty cells last", () => {
  const sorted = (type: string, direction: 'asc' | 'desc', ...values: unknown[]) =>
    sortRows(rowsOf(values), column(type), direction).map(({ v }) => v);
  // Numeric strings compare as numbers, so '900' comes before '1200'. Unreadable text follows the
  // numbers, and the empty cell comes after that.
  expect(sorted('number', 'asc', '1200', '', 'n/a', 80, '900')).toEqual([80, '900', '1200', 'n/a', '']);
  // Descending order does not simply reverse ascending order, because null stays last.
  expect(sorted('currency', 'desc', null, '80', 900)).toEqual([900, '80', null]);
  expect(sorted('date', 'asc', 'Feb 1, 2025', '2025-01-15')).toEqual(['2025-01-15', 'Feb 1, 2025']);
});

// In floating point, 0.15 / 0.05 is 2.9999999999999996, so plain rounding down would put 15% into
// the group 10%–15%. The percent case also shows that groups keep the order in which their first
// rows appear.
test.each([
  ['number', '5', [2015, 2019, 2024], ['2015–2020', '2020–2025']],
  ['number', '0.5', [1.2, 1.7], ['1–1.5', '1.5–2']],
  ['percent', '0.05', [0.15, 0.149, null], ['15%–20%', '10%–15%', '—']],
  ['currency', '500000', [1, 1_200_000], ['$0–$500K', '$1M–$1.5M']],
  ['percent', 'exact', [0.152], ['15.2%']],
  ['date', 'year', ['2025-01-01', 'soon'], ['2025', 'soon']],
])('groups of a %s column by %s', (type, mode, values, labels) => {
  // A date without a time is parsed as midnight UTC, which is still December 31, 2024 in Los
  // Angeles. Reading the local year would therefore give 2024 instead of 2025.
  vi.stubEnv('TZ', 'America/Los_Angeles');
  expect(groupRows(rowsOf(values), column(type), mode).map(({ label }) => label)).toEqual(labels);
});

// The choices depend on the spread of the values: five years offer months and years, two
// neighbouring days offer hours. A column with a single distinct value offers nothing.
test.each([
  ['date', ['2020-01-01', '2025-01-01'], ['Day', 'Month', 'Year']],
  ['date', ['2020-01-01', '2020-01-02'], ['Hour', 'Day']],
  ['currency', [0, 10_000], ['Exact', '$5K', '$2K', '$1K', '$500']],
  ['number', [7, 7, null, ''], []],
])('the ways to group a %s column', (type, values, labels) =>
  expect(groupOptions(rowsOf(values), column(type)).map(({ label }) => label)).toEqual(labels),
);

test('a file provides the rows, and other fields only if the body lacks them', () => {
  const body = { title: 'Own', columns: [], rows: [{ v: 0 }] };
  const file = JSON.stringify({ title: 'File', columns: [column()], rows: [{ v: 1 }] });
  // The empty `columns` of the body count as lacking, so the file's columns are used, while the
  // title of the body wins.
  expect(withTableFile(body, file, 'datatable')).toMatchObject({
    table: { title: 'Own', columns: [{ key: 'v' }], rows: [{ v: 1 }] },
  });
  expect(withTableFile(body, '7', 'spreadsheet')).toEqual({ error: 'File does not contain valid spreadsheet data' });
});

test('copied cells are escaped and contain no formula', () => {
  expect(tableToMarkdown([column()], rowsOf(['a|b\nc', null]))).toBe('| v |\n| --- |\n| a\\|b<br>c |\n|  |');
  // The apostrophe makes a spreadsheet show the text instead of calculating it. '-5' is a plain
  // number and stays unchanged.
  expect(tableToCsv([column()], rowsOf(['=1+1', '-5', '@a', 'a,"b"'])).split('\r\n')).toEqual([
    'v',
    "'=1+1",
    '-5',
    "'@a",
    '"a,""b"""',
  ]);
});

test('a workbook has typed, styled and escaped cells', () => {
  const columns = [column('percent', 'a'), column('boolean', 'b'), column('text', 'c'), column('number', 'd')];
  const parts = unzipSync(
    buildWorkbook(columns, [
      { a: -0.5, b: 'false', c: '<\u0007😀\uD800>', d: 1234567890123456789n },
      { b: 1, c: ' a\n' },
    ]),
  );
  const sheet = strFromU8(parts['xl/worksheets/sheet1.xml'] ?? new Uint8Array());
  expect(Object.keys(parts)).toHaveLength(6);
  // The control character and the lone surrogate vanish, but the emoji stays. The missing `a` and
  // `d` of the second row produce no cells.
  expect(sheet).toContain(
    '<row r="2"><c r="A2" s="3" t="n"><v>-0.5</v></c><c r="B2" s="8" t="inlineStr"><is><t>No</t></is></c>' +
      '<c r="C2" t="inlineStr"><is><t>&lt;😀&gt;</t></is></c><c r="D2" s="5" t="inlineStr"><is><t>1234567890123456789</t></is></c></row>' +
      '<row r="3"><c r="B3" s="7" t="n"><v>1</v></c><c r="C3" t="inlineStr"><is><t xml:space="preserve"> a\n</t></is></c></row>',
  );
  // Indexes start at 0. One letter covers 26 columns and two letters cover 676 more, so 702 is the
  // first index with three.
  expect([25, 26, 701, 702].map(columnLetter)).toEqual(['Z', 'AA', 'ZZ', 'AAA']);
});
