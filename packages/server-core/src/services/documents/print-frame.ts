import { textsOf, toText } from './blocks.ts';
import { drop } from './drawing.ts';
import { BASIC_RULES, TEXT_IN } from './open-document.ts';
import { attributeOf, foldXml, type XmlRule } from './xml.ts';

/** Stands for a number that only a printed page has. */
const NUMBER = '#';

/** Nearly every sheet is printed with its name and "Page 1", which say nothing more of it. */
function saysSomething(text: string): boolean {
  const words = text.match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.length > (text.includes(NUMBER) ? 2 : 0);
}

/** What is printed above and below a sheet, each of its parts in a line. Even and first pages can have their own. */
export function framesToText(headers: readonly string[], footers: readonly string[]): string {
  const toLines = (title: string, frames: readonly string[]) => {
    const texts = frames.map((frame) =>
      frame
        .split('\n')
        .filter(saysSomething)
        .map((part) => part.trim())
        .join(' | '),
    );
    return [...new Set(texts)].filter(Boolean).map((text) => `${title}: ${text}`);
  };
  return [...toLines('Header', headers), ...toLines('Footer', footers)].join('\n\n');
}

/** Others say how the text looks, or stand for the sheet's name and the day of printing. */
const CODES: Readonly<Record<string, string>> = { '&': '&', P: NUMBER, N: NUMBER, L: '\n', C: '\n', R: '\n' };
const CODE = /&(?:"[^"]*"|\d{1,3}|K[\dA-F]{6}|K\d\d[+-]\d{3}|([^]))/gi;

const fromExcel = (frame: string): string =>
  frame.replaceAll(CODE, (_, code?: string) => CODES[code?.toUpperCase() ?? ''] ?? '');

/** Of a workbook's sheet. */
export function readWorkbookFrames(sheet: string): string {
  const end = sheet.slice(Math.max(0, sheet.lastIndexOf('sheetData')));
  const [part = ''] = /<((?:\w+:)?headerFooter)\b[^]*<\/\1>/.exec(end) ?? [];
  const [headers, footers]: [string[], string[]] = [[], []];
  const into =
    (list: string[]): XmlRule =>
    (element) =>
      void list.push(fromExcel(textsOf(element)));
  const kinds = ['odd', 'even', 'first'];
  const rules = {
    ...Object.fromEntries(kinds.map((kind) => [`${kind}Header`, into(headers)])),
    ...Object.fromEntries(kinds.map((kind) => [`${kind}Footer`, into(footers)])),
  };
  foldXml(part, rules, new Set(Object.keys(rules)));
  return framesToText(headers, footers);
}

/** Of LibreOffice's sheets. The file also has frames that none of them uses. */
export function readOpenFrames(styles: string, content: string): string {
  const used = new Set(Array.from(content.matchAll(/master-page-name="([^"]*)"/g), ([, name]) => name));
  const [headers, footers]: [string[], string[]] = [[], []];
  const line: XmlRule = ({ children }) => `${toText(children)}\n`;
  const keepFrame: XmlRule = ({ name, attributes, children }) =>
    attributes.includes('display="false"') ? undefined : { name, attributes, children: [toText(children)] };
  const number: XmlRule = () => NUMBER;
  const names = ['header', 'header-left', 'header-first', 'footer', 'footer-left', 'footer-first'];
  const rules = {
    ...BASIC_RULES,
    ...Object.fromEntries(names.map((name) => [name, keepFrame])),
    'region-left': line,
    'region-center': line,
    'region-right': line,
    'page-number': number,
    'page-count': number,
    date: drop,
    time: drop,
    title: drop,
    'master-page': ((element) => {
      if (!used.has(attributeOf(element, 'name'))) return;
      for (const frame of element.children) {
        if (typeof frame !== 'string') (frame.name.startsWith('header') ? headers : footers).push(textsOf(frame));
      }
    }) satisfies XmlRule,
  };
  foldXml(styles, rules, TEXT_IN);
  return framesToText(headers, footers);
}

/** The kinds of record that matter here, in the one long list that Excel wrote until 2007. */
const RECORD = { header: 0x14, footer: 0x15, begins: 0x809, ends: 0x0a };

/** Of all sheets together. */
export function readOldFrames(book: Buffer): string {
  const [headers, footers]: [string[], string[]] = [[], []];
  // A chart within a sheet has frames of its own, which nobody prints.
  let depth = 0;
  for (let at = 0; at + 4 <= book.length; at += 4 + book.readUInt16LE(at + 2)) {
    const kind = book.readUInt16LE(at);
    const content = book.subarray(at + 4, at + 4 + book.readUInt16LE(at + 2));
    if (kind === RECORD.begins) depth++;
    else if (kind === RECORD.ends) depth--;
    else if ((kind === RECORD.header || kind === RECORD.footer) && depth === 1 && content.length > 3) {
      const text = content.subarray(3).toString(content[2]! & 1 ? 'utf16le' : 'latin1');
      (kind === RECORD.header ? headers : footers).push(fromExcel(text));
    }
  }
  return framesToText(headers, footers);
}
