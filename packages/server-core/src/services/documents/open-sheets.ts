/*
 * Turns an OpenDocument spreadsheet into one section per table, followed by the printed headers
 * and footers. As foldXml meets cells and rows, the rules fill a shared grid and move a shared
 * column counter. The table rule then writes the grid out and starts a new one, so no cells leak
 * into the next table. Values come from the typed attributes of a cell together with the text it
 * shows.
 */
import type { Archive } from './archive.ts';
import { textsOf, toText } from './blocks.ts';
import { commentText, shownNumber } from './cell-text.ts';
import { Grid } from './grid.ts';
import { BASIC_RULES, readAnnotation, TEXT_IN } from './open-document.ts';
import { readOpenFrames } from './print-frame.ts';
import { attributeOf, elementsIn, foldXml, type XmlElement, type XmlRule } from './xml.ts';

/** Of any program's sheet. */
const MOST_COLUMNS = 16_384;

/**
 * "PT13H05M00S" becomes "13:05", as seconds are left out when they are zero. With 24 hours or
 * more, the duration is used only if the shown text has that number of hours: "PT30H15M00S" stays
 * "30:15" when shown so, but a shown "06:15" wins. A duration that doesn't match also gives the
 * shown text.
 */
function timeText(duration: string, shown: string): string {
  const [, sign = '', hours, minutes = '', seconds = ''] = /^(-?)PT(\d+)H(\d+)M(\d+)/.exec(duration) ?? [];
  // A moment of which only the time is shown counts from 1899.
  if (!hours || (Number(hours) >= 24 && !shown.includes(String(Number(hours))))) return shown;
  return sign + [hours, minutes, ...(Number(seconds) ? [seconds] : [])].join(':');
}

/** A formula names cells as in "of:=[.A1]+[.A2]". */
const formulaText = (formula: string) => formula.replace(/^\w+:/, '').replaceAll(/\[\.?|\]/g, '');

function valueText(cell: XmlElement, shown: string): string {
  const value = (name: string) => attributeOf(cell, name);
  switch (value('value-type')) {
    case 'float':
    case 'percentage':
    case 'currency':
      return shownNumber(Number(value('value')), shown);
    case 'date':
      // Zero seconds are cut only behind hours and minutes: "2024-05-01T09:30:00" becomes
      // "2024-05-01 09:30".
      return (value('date-value') ?? shown).replace('T', ' ').replace(/(:\d\d):00$/, '$1');
    case 'time':
      return timeText(value('time-value') ?? '', shown);
    case 'boolean':
      return (value('boolean-value') ?? shown).toUpperCase();
    default:
      // Text cells and cells without a type end here. The formula appears only when the cell shows
      // nothing.
      return shown || formulaText(value('formula') ?? '');
  }
}

/**
 * Not capped, unlike the function of the same name for text documents. Only the width of cells has
 * a limit here.
 */
const countOf = (element: XmlElement, name: string) => Number(attributeOf(element, name)) || 1;
const widthOf = (cell: XmlElement) => Math.min(countOf(cell, 'number-columns-repeated'), MOST_COLUMNS);

/** Tables of LibreOffice and others. */
export function readOpenSheets(archive: Archive): string {
  let grid = new Grid();
  let column = 0;
  const addCell: XmlRule = (cell) => {
    const remarks = elementsIn(cell, 'remark').map((remark) => ` ${textsOf(remark)}`);
    const text = valueText(cell, toText(cell.children).trim()) + remarks.join('');
    const next = column + widthOf(cell);
    // An empty cell just moves the counter, so the loop below doesn't run and a long empty stretch
    // costs nothing. With text, a cell at column 2 repeated three times fills 2, 3 and 4 and
    // leaves the counter at 5.
    if (!text.trim()) column = next;
    while (column < next) grid.add(column++, text);
  };
  const rules = {
    ...BASIC_RULES,
    // Becomes an element with a name of its own, by which addCell finds it and puts it behind the
    // value of the cell.
    annotation: (element: XmlElement) => {
      const { author, text } = readAnnotation(element);
      return { name: 'remark', attributes: '', children: [commentText(text, author)] };
    },
    'table-cell': addCell,
    'covered-table-cell': ((cell) => void (column += widthOf(cell))) satisfies XmlRule,
    'table-row': ((row) => {
      grid.endRow(countOf(row, 'number-rows-repeated'));
      column = 0;
    }) satisfies XmlRule,
    table: ((element) => {
      // Text outside the cells follows the grid. A table with neither gives no section, not even
      // its heading.
      const parts = [String(grid), toText(element.children).trim()].filter(Boolean);
      grid = new Grid();
      return parts.length > 0 ? `\n## ${attributeOf(element, 'name')}\n\n${parts.join('\n\n')}\n` : undefined;
    }) satisfies XmlRule,
  };
  const content = archive.read('content.xml');
  return `${toText(foldXml(content, rules, TEXT_IN))}\n\n${readOpenFrames(archive.read('styles.xml'), content)}`;
}
