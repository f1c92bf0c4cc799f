/*
 * Turns an Excel workbook into one section per sheet that has something to say. Shared strings,
 * number formats and the date system are read once into a Book, which the cells of all sheets then
 * draw on. For each sheet, links and comments are gathered by cell reference before the cells are
 * folded into a grid, so each cell can pick up its remarks. Texts of drawings and the printed
 * frames follow the grid.
 */
import { attempt } from '@velto/core/attempt';
import { SSF } from '@e965/xlsx';
import type { Archive, Relations } from './archive.ts';
import { find, textsOf, toText } from './blocks.ts';
import { cellText, commentText } from './cell-text.ts';
import { drawingRules, drop, TEXT_IN } from './drawing.ts';
import { Grid } from './grid.ts';
import { readWorkbookFrames } from './print-frame.ts';
import { attributeOf, elementsIn, foldXml, readElements, valuesOf, type XmlElement, type XmlRule } from './xml.ts';

const CELL_TEXT_IN: ReadonlySet<string> = new Set(['t', 'v', 'f', 'author']);
/**
 * Leaves a value, formula or inline text as an element, so that toCellText can find it by name
 * inside the folded cell.
 */
const keep: XmlRule = (element) => element;
/** Signs that XML can't hold. */
const decodeSigns = (text: string) =>
  text.replace(/_x([\dA-F]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

interface Book {
  strings: readonly string[];
  /** By the number of a cell's style. */
  formats: readonly string[];
  is1904: boolean;
}

/**
 * Cells name a shared string by its position, so an empty one is pushed too; skipping it would
 * shift those behind it. Phonetic readings (rPh) are dropped, as they aren't part of the string.
 */
function readStrings(xml: string): string[] {
  const strings: string[] = [];
  const si: XmlRule = (element) => void strings.push(decodeSigns(textsOf(element)));
  if (xml) foldXml(xml, { si, rPh: drop }, CELL_TEXT_IN);
  return strings;
}

function readFormats(xml: string): string[] {
  const builtIn: Record<string, string> = SSF.get_table();
  const elements = readElements(xml, 'cellXfs', 'xf');
  const named = elements.filter(({ name }) => name === 'numFmt');
  const own = new Map(named.map((format) => [attributeOf(format, 'numFmtId'), attributeOf(format, 'formatCode')]));
  const styles = elements.find(({ name }) => name === 'cellXfs');
  // The position in this list is the style number that a cell gives in "s", so the order must
  // stay. A format of the workbook itself goes before a built-in one with the same id, and an
  // unknown id becomes "General".
  return (styles ? elementsIn(styles, 'xf') : []).map((style) => {
    const id = attributeOf(style, 'numFmtId') ?? '0';
    return own.get(id) ?? builtIn[id] ?? 'General';
  });
}

/**
 * The order of the checks matters: inline text comes before "v", and a formula is shown only when
 * no result is stored, as in "=A1+B1". For type "s" the value is an index into the shared strings.
 * Types other than "s", "b" and "n" are taken as text, and only the rest is formatted as a number.
 */
function toCellText(cell: XmlElement, { strings, formats, is1904 }: Book): string {
  const type = attributeOf(cell, 't') ?? 'n';
  const inline = find(cell, 'is');
  if (inline) return decodeSigns(textsOf(inline));
  const [value, f] = ['v', 'f'].map((name) => textsOf(find(cell, name) ?? { ...cell, children: [] }));
  if (!value) return f ? `=${f}` : '';
  if (type === 's') return strings[Number(value)] ?? '';
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  if (type !== 'n') return decodeSigns(value);
  const format = formats[Number(attributeOf(cell, 's') ?? 0)] ?? 'General';
  const number = Number(value);
  const showNumber = () => attempt(() => String(SSF.format(format, number, { date1904: is1904 })), value);
  // With "General" the stored digits are shown as they are; other formats go through SSF, with the
  // stored value as the fallback.
  return cellText({ t: 'n', v: number, z: format, w: format === 'General' ? value : showNumber() }, is1904);
}

/**
 * Counts from 1 in base 26: "AB12" is cut to "AB", which gives 1 * 26 + 2 = 28. Expects capital
 * letters.
 */
const columnOf = (reference: string) =>
  [...reference.replace(/\d+$/, '')].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0);

/** What belongs to a cell but stands elsewhere, by the cell's reference: addresses and comments. */
function readRemarks(archive: Archive, xml: string, relations: Relations): Map<string, string> {
  const remarks = new Map<string, string>();
  const add = (element: XmlElement, text: string) => {
    // A range counts for its first cell only, so a link on "B2:B9" is written once, at B2. Several
    // remarks on one cell are strung together, each after a space.
    const [cell = ''] = (attributeOf(element, 'ref') ?? '').split(':');
    remarks.set(cell, `${remarks.get(cell) ?? ''} ${text}`);
  };
  // Links stand behind the cells, so the search starts at the end of the cell data and needn't
  // scan it.
  const [links = ''] = /<hyperlinks>[^]*?<\/hyperlinks>/.exec(xml.slice(xml.lastIndexOf('</sheetData>'))) ?? [];
  for (const link of readElements(links)) {
    // A link whose attributes name no relation, such as one to a place within the workbook, is
    // left out.
    const target = valuesOf(link).flatMap((value) => relations.get(value)?.target ?? [])[0];
    if (target) add(link, `(${target})`);
  }
  for (const { type, target } of relations.values()) {
    if (type !== 'comments') continue;
    // Comments name their author by position in this list. It is new for each part and is filled
    // while folding, as authors stand before the comments in the file.
    const authors: string[] = [];
    const author: XmlRule = (element) => void authors.push(textsOf(element));
    const comment: XmlRule = (element) =>
      add(element, commentText(textsOf(element), authors[Number(attributeOf(element, 'authorId'))]));
    foldXml(archive.read(target), { author, comment, rPh: drop }, CELL_TEXT_IN);
  }
  return remarks;
}

function readSheet(archive: Archive, part: string, book: Book): string {
  const xml = archive.read(part);
  const relations = archive.relationsOf(part);
  const remarks = readRemarks(archive, xml, relations);
  const grid = new Grid();
  let column = 0;
  const c: XmlRule = (cell) => {
    const reference = attributeOf(cell, 'r');
    // A cell without a reference follows the one before it. Rows reset the counter to 0, so the
    // first such cell lands in column 1, in line with columnOf.
    column = reference ? columnOf(reference) : column + 1;
    grid.add(column, toCellText(cell, book) + (remarks.get(reference ?? '') ?? ''));
  };
  const row: XmlRule = () => {
    column = 0;
    grid.endRow();
  };
  foldXml(xml, { c, row, v: keep, f: keep, is: keep, rPh: drop }, CELL_TEXT_IN);
  const drawings = [...relations.values()].filter(({ type }) => type === 'drawing');
  const texts = drawings.map(({ target }) =>
    toText(foldXml(archive.read(target), drawingRules(archive, target), TEXT_IN)).trim(),
  );
  return [String(grid), ...texts, readWorkbookFrames(xml)].filter(Boolean).join('\n\n');
}

/** Read by ourselves, since the library keeps every cell that a sheet only speaks of, such as a link's whole column. */
export function readWorkbook(archive: Archive): string {
  const main = archive.mainPart ?? 'xl/workbook.xml';
  const relations = archive.relationsOf(main);
  const partOf = (wanted: string) =>
    archive.read([...relations.values()].find(({ type }) => type === wanted)?.target ?? '');
  const elements = readElements(archive.read(main), 'sheet');
  const settings = elements.find(({ name }) => name === 'workbookPr');
  const book: Book = {
    strings: readStrings(partOf('sharedStrings')),
    formats: readFormats(partOf('styles')),
    is1904: /^(?:1|true)$/.test((settings && attributeOf(settings, 'date1904')) ?? ''),
  };
  const sections = elements.map((sheet) => {
    // The list also holds the workbook's settings, so other elements are passed over by name. The
    // file of a sheet is found through its relation, and a sheet without one gives no section.
    const part = sheet.name === 'sheet' && valuesOf(sheet).flatMap((value) => relations.get(value)?.target ?? [])[0];
    const text = part && readSheet(archive, part, book);
    return text && `## ${attributeOf(sheet, 'name')}\n\n${text}`;
  });
  return sections.filter(Boolean).join('\n\n');
}
