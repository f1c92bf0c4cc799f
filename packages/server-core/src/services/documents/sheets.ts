import { read, type CellObject } from '@e965/xlsx';
import { cellText } from './cell-text.ts';
import { Grid } from './grid.ts';

/** Of the formats that only a library knows, and of tables of web pages that bear a sheet's name. */
export function readSheets(bytes: Buffer): string {
  const book = read(bytes, { dense: true, cellNF: true, sheetStubs: true });
  const is1904 = book.Workbook?.WBProps?.date1904 === true;
  const sections = book.SheetNames.map((name) => {
    const grid = new Grid();
    // These lists have gaps, which only some ways of walking a list pass over.
    (book.Sheets[name]?.['!data'] as CellObject[][] | undefined)?.forEach((cells) => {
      cells.forEach((cell, column) => cell && grid.add(column, cellText(cell, is1904)));
      grid.endRow();
    });
    const table = String(grid);
    return table && `## ${name}\n\n${table}`;
  });
  return sections.filter(Boolean).join('\n\n');
}
