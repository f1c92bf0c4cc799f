import { read, utils, writeFile, type WorkSheet } from '@e965/xlsx';
import { decodeText } from '@velto/shared/utils/content/decode-text';
import { showCells } from './shown-cells.ts';
import { cellText, MAX_COLUMNS, type TableData } from './table-data.ts';

export interface Sheet extends TableData {
  label: string;
  isCut: boolean;
}

/** One stray cell in the last corner makes a sheet of billions. */
const MAX_ROWS = 50_000;
const MAX_CELLS = 1_000_000;
/** Of all sheets together, which the window has to hold. */
const MAX_CELLS_OF_BOOK = 3_000_000;

function toSheet(label: string, sheet: WorkSheet, maxCells: number): Sheet {
  const { e: last } = utils.decode_range(sheet['!ref'] ?? 'A1');
  const c = Math.min(last.c, MAX_COLUMNS - 1);
  const maxRows = Math.max(Math.floor(maxCells / (c + 1)), 1);
  const end = { r: Math.min(last.r, MAX_ROWS - 1, maxRows - 1), c };
  const range = { s: { r: 0, c: 0 }, e: end };
  const rows = utils.sheet_to_json<Record<string, unknown>>(sheet, { header: 'A', raw: false, blankrows: true, range });
  const columns = Array.from({ length: end.c + 1 }, (_, index) => utils.encode_col(index)).map((key) => ({
    key,
    label: key,
  }));
  return { label, columns, rows, isCut: last.r > end.r || last.c > end.c };
}

/** What is only text stays so, whatever it is called: "007" is no number, "1-2" no date. `language` is the reader's. */
export function readWorkbook(bytes: Uint8Array, isText: boolean, language: string): Sheet[] {
  // Without stubs, a formula that nobody has calculated yet would be left out.
  const options = { dense: true, sheetRows: MAX_ROWS + 1, raw: true, cellNF: true, sheetStubs: !isText };
  const book = isText ? read(decodeText(bytes, language), { ...options, type: 'string' }) : read(bytes, options);
  let cellsLeft = MAX_CELLS_OF_BOOK;
  return book.SheetNames.map((name) => {
    const cells = book.Sheets[name]!;
    if (!isText) showCells(cells, language, book.Workbook?.WBProps?.date1904);
    const sheet = toSheet(name, cells, Math.min(MAX_CELLS, cellsLeft));
    cellsLeft = Math.max(cellsLeft - sheet.rows.length * sheet.columns.length, 0);
    return sheet;
  });
}

export function saveWorkbook({ columns, rows }: TableData, name: string): void {
  const toCell = (value: unknown) =>
    typeof value === 'number' || typeof value === 'boolean' ? value : cellText(value);
  const cells = [columns.map(({ label }) => label), ...rows.map((row) => columns.map(({ key }) => toCell(row[key])))];
  writeFile(utils.book_new(utils.aoa_to_sheet(cells)), `${name.replace(/\.(xlsx?|csv)$/i, '')}.xlsx`);
}
