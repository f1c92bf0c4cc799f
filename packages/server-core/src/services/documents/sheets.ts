import { read, type CellObject, type WorkSheet } from '@e965/xlsx';
import { engineError } from '@velto/shared/i18n/engine-error';
import { Archive } from './archive.ts';
import { toMarkdownTable, toText } from './blocks.ts';
import { cellText } from './cell-text.ts';
import { drawingRules, TEXT_IN } from './drawing.ts';
import { foldXml } from './xml.ts';

/** Cells can share one long text, and so be more than the file holds. */
const MOST_CHARACTERS = 100_000_000;

/** Rows and columns without a filled cell are left out: a sheet may state any size, and fill its last corner. */
function sheetRows(sheet: WorkSheet, is1904: boolean): string[][] {
  const rows: Map<number, string>[] = [];
  const columns = new Set<number>();
  let length = 0;
  // These lists have gaps, which only some ways of walking a list pass over.
  (sheet['!data'] as CellObject[][] | undefined)?.forEach((cells) => {
    const row = new Map<number, string>();
    cells.forEach((cell, column) => {
      const text = cell ? cellText(cell, is1904) : '';
      if (text.trim()) row.set(column, text);
      length += text.length;
      if (length > MOST_CHARACTERS) throw engineError('engine.document.tooLarge');
    });
    if (row.size > 0) rows.push(row);
    for (const column of row.keys()) columns.add(column);
  });
  const order = [...columns].toSorted((a, b) => a - b);
  return rows.map((row) => order.map((column) => row.get(column) ?? ''));
}

function readDrawings(archive: Archive): string {
  const parts = archive.names.filter((name) => /^xl\/drawings\/drawing\d+\.xml$/.test(name));
  const texts = parts.map((part) => toText(foldXml(archive.read(part), drawingRules(archive, part), TEXT_IN)).trim());
  return texts.filter(Boolean).join('\n\n');
}

/** Also takes the older formats, and tables of web pages that only bear a sheet's name. */
export function readSheets(bytes: Buffer, archive?: Archive): string {
  // The library unpacks whatever there is.
  for (const name of archive?.names ?? []) if (name.endsWith('.xml')) archive!.read(name);
  const book = read(bytes, { dense: true, cellNF: true, sheetStubs: true });
  const is1904 = book.Workbook?.WBProps?.date1904 === true;
  const sections = book.SheetNames.map((name) => {
    const sheet = book.Sheets[name];
    const table = sheet ? toMarkdownTable(sheetRows(sheet, is1904)) : '';
    return table && `## ${name}\n\n${table}`;
  });
  const drawings = archive ? readDrawings(archive) : '';
  return [...sections, drawings && `## Drawings\n\n${drawings}`].filter(Boolean).join('\n\n');
}
