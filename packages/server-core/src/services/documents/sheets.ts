import { read, type CellObject, type WorkBook } from '@e965/xlsx';
import { i18n } from '@velto/shared/i18n/instance';
import { engineError } from '@velto/shared/i18n/say';
import { decodeText } from '@velto/shared/utils/content/decode-text';
import { messageOf } from '@velto/shared/utils/message-of';
import { cellText } from './cell-text.ts';
import { Grid } from './grid.ts';

/** Of what is only text, the library would take "1.234,50" for 1.2345 and "007" for 7. */
const OPTIONS = { dense: true, cellNF: true, sheetStubs: true, raw: true };

function open(bytes: Buffer): WorkBook {
  try {
    const isText = !bytes.includes(0);
    return isText ? read(decodeText(bytes, i18n.language), { ...OPTIONS, type: 'string' }) : read(bytes, OPTIONS);
  } catch (error) {
    throw /password/i.test(messageOf(error)) ? engineError('engine.document.locked') : error;
  }
}

/** Of the formats that only a library knows, and of tables of web pages that bear a sheet's name. */
export function readSheets(bytes: Buffer): string {
  const book = open(bytes);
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
