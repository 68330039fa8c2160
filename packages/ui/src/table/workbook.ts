/*
 * Builds an .xlsx file in memory: a zip archive of six XML parts that refer to each other by path,
 * relationship id and style index. `buildWorkbook` assembles the parts, and `buildSheetXml` turns
 * the columns and rows into one sheet with a bold header. The column type picks a style number for
 * a value, which is a position in `CELL_FORMATS`. The order of that list must therefore match
 * `XLSX_STYLE`, and its entries point in turn into `NUMBER_FORMATS` and `FONTS`.
 */
import { strToU8, zipSync } from 'fflate';
import { columnType, XLSX_STYLE } from './column-types.ts';
import { cellValue, columnLetter, type TableColumn, type TableRow, textForm } from './table-data.ts';

const SPREADSHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
export const WORKBOOK_TYPE = `${SPREADSHEET_TYPE}.sheet`;

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
/**
 * Serves both as the namespace of the `r:` prefix and as the start of the relationship types, so
 * both uses change together.
 */
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** The ids of these formats start at 164, because lower ids belong to built-in formats. */
const NUMBER_FORMATS = ['$#,##0', '0.0%', '#,##0'];
/** The fonts of the cells: plain, green, red, bold and grey. */
const FONTS = ['', '<color rgb="FF16A34A"/>', '<color rgb="FFDC2626"/>', '<b/>', '<color rgb="FF737373"/>'];
/** For each style in `XLSX_STYLE`, the id of its number format and the index of its font. */
const CELL_FORMATS = [
  [0, 0],
  [164, 0],
  [165, 1],
  [165, 2],
  [165, 0],
  [166, 0],
  [0, 3],
  [0, 1],
  [0, 4],
  [0, 1],
  [0, 2],
  [0, 4],
];

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };
/**
 * The `u` flag makes the pattern work on whole code points. An emoji made of two surrogates is
 * kept, while a lone surrogate matches and is removed. One forbidden character would make the
 * whole sheet unreadable as XML.
 */
const FORBIDDEN_IN_XML = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;

export function buildWorkbook(columns: TableColumn[], rows: TableRow[]): Uint8Array<ArrayBuffer> {
  // The keys are the paths inside the archive. They must agree with the `PartName` entries and the
  // relationship targets, which are relative to the folder of the part that they belong to:
  // `styles.xml` there means `xl/styles.xml`.
  const parts = {
    '[Content_Types].xml': part('Types', `xmlns="${PACKAGE}/content-types"`, [
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
      '<Default Extension="xml" ContentType="application/xml"/>',
      `<Override PartName="/xl/workbook.xml" ContentType="${SPREADSHEET_TYPE}.sheet.main+xml"/>`,
      `<Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SPREADSHEET_TYPE}.worksheet+xml"/>`,
      `<Override PartName="/xl/styles.xml" ContentType="${SPREADSHEET_TYPE}.styles+xml"/>`,
    ]),
    '_rels/.rels': relationships({ officeDocument: 'xl/workbook.xml' }),
    'xl/workbook.xml': part('workbook', `xmlns="${MAIN}" xmlns:r="${RELATIONSHIPS}"`, [
      '<sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets>',
    ]),
    'xl/_rels/workbook.xml.rels': relationships({ worksheet: 'worksheets/sheet1.xml', styles: 'styles.xml' }),
    'xl/worksheets/sheet1.xml': buildSheetXml(columns, rows),
    'xl/styles.xml': styles(),
  };
  // Copying the zipped bytes gives them an `ArrayBuffer` of their own, as the return type
  // promises.
  return new Uint8Array(
    zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)]))),
  );
}

export function buildSheetXml(columns: TableColumn[], rows: TableRow[]): string {
  // Row numbers start at 1 and column indexes at 0: index 26 in row 2 gives the reference AA2.
  const line = (number: number, cellOf: (column: TableColumn, reference: string) => string) =>
    `<row r="${number}">${columns.map((column, index) => cellOf(column, columnLetter(index) + number)).join('')}</row>`;
  const header = line(1, ({ label }, reference) => cell(reference, XLSX_STYLE.BOLD, label));
  // Row 1 is the header, so the first data row has index 0 and number 2.
  const body = rows.map((row, index) =>
    line(index + 2, (column, reference) => valueCell(reference, column, cellValue(row, column))),
  );
  return `${DECLARATION}<worksheet xmlns="${MAIN}"><sheetData>${header}${body.join('')}</sheetData></worksheet>`;
}

export function escapeXml(text: string): string {
  // Escaping in a single pass keeps the `&` of a newly inserted entity from being escaped again.
  return text.replace(FORBIDDEN_IN_XML, '').replace(/[&<>"']/g, (character) => ENTITIES[character] ?? character);
}

function valueCell(reference: string, column: TableColumn, value: unknown): string {
  // An absent value writes no cell at all. Later cells stay in their columns, because cells carry
  // their own reference.
  if (value === undefined) return '';
  const { workbookStyle, tone, text } = columnType(column);
  const style = workbookStyle(tone?.(value));
  // Only finite numbers become numeric cells. NaN, Infinity and bigints are written as text, and
  // for a bigint this keeps digits that a spreadsheet number would round. In a boolean column, 1
  // stays a number, while 'false' becomes the text "No".
  if (typeof value === 'number' && Number.isFinite(value)) return cell(reference, style, value);
  return cell(reference, style, column.type === 'boolean' ? text(value) : textForm(value));
}

function cell(reference: string, style: number, value: string | number): string {
  // An inline string keeps its text in the cell itself, so the archive needs no part for shared
  // strings.
  const content = typeof value === 'number' ? `t="n"><v>${value}</v>` : `t="inlineStr"><is>${textElement(value)}</is>`;
  // Style 0 is the default of the format, so the attribute is left out.
  return `<c r="${reference}"${style ? ` s="${style}"` : ''} ${content}</c>`;
}

function textElement(text: string): string {
  // Without `xml:space`, spaces at the start and the end are lost.
  return `<t${text === text.trim() ? '' : ' xml:space="preserve"'}>${escapeXml(text)}</t>`;
}

function styles(): string {
  const list = (name: string, items: string[]) => [
    `<${name} count="${items.length}">`,
    ...indented(items),
    `</${name}>`,
  ];
  // For example, [165, 2] yields the percent format in red with both `apply` flags, while [0, 4]
  // yields only the grey font. Id 0 is the general format and needs no flag.
  const format = ([number, font]: number[]) =>
    `<xf numFmtId="${number}" fontId="${font}" fillId="0" borderId="0" xfId="0"${number ? ' applyNumberFormat="1"' : ''}${font ? ' applyFont="1"' : ''}/>`;
  // The schema fixes the order of these lists. Spreadsheet programs reserve the first two fills
  // for `none` and `gray125`, so both are present although the cell formats use only fill 0.
  return part('styleSheet', `xmlns="${MAIN}"`, [
    ...list(
      'numFmts',
      NUMBER_FORMATS.map((code, index) => `<numFmt numFmtId="${164 + index}" formatCode="${code}"/>`),
    ),
    ...list(
      'fonts',
      FONTS.map((look) => `<font><sz val="11"/><name val="Calibri"/>${look}</font>`),
    ),
    ...list(
      'fills',
      ['none', 'gray125'].map((pattern) => `<fill><patternFill patternType="${pattern}"/></fill>`),
    ),
    ...list('borders', ['<border><left/><right/><top/><bottom/><diagonal/></border>']),
    ...list('cellStyleXfs', ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>']),
    ...list('cellXfs', CELL_FORMATS.map(format)),
  ]);
}

/**
 * Ids follow the order of the keys. The worksheet must stay first in its list, because
 * `xl/workbook.xml` refers to the sheet as rId1.
 */
function relationships(targets: Record<string, string>): string {
  const lines = Object.entries(targets).map(
    ([type, target], index) =>
      `<Relationship Id="rId${index + 1}" Type="${RELATIONSHIPS}/${type}" Target="${target}"/>`,
  );
  return part('Relationships', `xmlns="${PACKAGE}/relationships"`, lines);
}

function part(root: string, attributes: string, lines: string[]): string {
  return [DECLARATION, `<${root} ${attributes}>`, ...indented(lines), `</${root}>`].join('\n');
}

function indented(lines: string[]): string[] {
  return lines.map((line) => `  ${line}`);
}
