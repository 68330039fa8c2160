/*
 * Writes a table as Markdown, CSV or an XLSX download. Both text formats start from `textsOf`,
 * which puts the labels first and uses the stored values rather than their display form: a share
 * of 0.3 stays "0.3".
 */
import { cellValue, numericReading, type TableColumn, type TableRow, textForm } from './table-data.ts';

export function tableToMarkdown(columns: TableColumn[], rows: TableRow[]): string {
  const [header = [], ...body] = textsOf(columns, rows);
  // A bare pipe would end the cell and a line break would end the row. "\r\n" is matched first, so
  // that it gives one `<br>`.
  const escape = (text: string) => text.replaceAll('|', '\\|').replace(/\r\n|[\r\n]/g, '<br>');
  return [header, columns.map(() => '---'), ...body].map((cells) => `| ${cells.map(escape).join(' | ')} |`).join('\n');
}

export function tableToCsv(columns: TableColumn[], rows: TableRow[]): string {
  return textsOf(columns, rows)
    .map((cells) => cells.map(csvField).join(','))
    .join('\r\n');
}

export async function downloadXlsx(columns: TableColumn[], rows: TableRow[], name: string): Promise<void> {
  // Loads the workbook code at the first download instead of with the page.
  const { buildWorkbook, WORKBOOK_TYPE } = await import('./workbook.ts');
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([buildWorkbook(columns, rows)], { type: WORKBOOK_TYPE }));
  link.download = name.endsWith('.xlsx') ? name : `${name}.xlsx`;
  link.click();
  URL.revokeObjectURL(link.href);
}

function textsOf(columns: TableColumn[], rows: TableRow[]): string[][] {
  return [
    columns.map(({ label }) => label),
    ...rows.map((row) => columns.map((column) => textForm(cellValue(row, column)))),
  ];
}

/**
 * "-5" stays as it is because it reads as a number, while "-x" gets the apostrophe. Quotes are
 * added last, so they enclose the apostrophe too.
 */
function csvField(text: string): string {
  // Adds an apostrophe to a text such as "=1+1", because a spreadsheet program would run it as a formula.
  const safe = /^[=+\-@\t\r]/.test(text) && numericReading(text) === undefined ? `'${text}` : text;
  return /[",\r\n]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
}
