import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { convertPdf } from './pdf-to-text.ts';

type Cell = string | number | boolean | Date | null | undefined;

const cellText = (cell: Cell) =>
  String(cell instanceof Date ? cell.toISOString() : (cell ?? ''))
    .replaceAll('|', '\\|')
    .replace(/\s+/g, ' ')
    .trim();

/** The first row becomes the head; a sheet's rows may differ in length. */
export function toMarkdownTable(rows: Cell[][]): string {
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 0);
  const [head = [], ...body] = rows;
  if (!width) return '';
  const line = (row: Cell[]) => `| ${Array.from({ length: width }, (_, index) => cellText(row[index])).join(' | ')} |`;
  return [line(head), `|${' --- |'.repeat(width)}`, ...body.map(line)].join('\n');
}

async function convertWord(path: string): Promise<string> {
  const [{ default: mammoth }, { default: Turndown }] = await Promise.all([import('mammoth'), import('turndown')]);
  // Pictures would fill the text with their bytes.
  const convertImage = mammoth.images.imgElement(async () => ({ src: '' }));
  const { value: html } = await mammoth.convertToHtml({ path }, { convertImage });
  const turndown = new Turndown({ headingStyle: 'atx', codeBlockStyle: 'fenced', bulletListMarker: '-' });
  turndown.remove('img' as never);
  turndown.addRule('table', {
    filter: 'table',
    replacement: (_content, node) => {
      const rows = [...(node as unknown as HTMLTableLike).querySelectorAll('tr')];
      const cells = rows.map((row) => [...row.querySelectorAll('td, th')].map(({ textContent }) => textContent));
      return `\n\n${toMarkdownTable(cells)}\n\n`;
    },
  });
  return turndown.turndown(html);
}

interface HTMLTableLike {
  querySelectorAll(selector: string): Iterable<HTMLTableLike & { textContent: string | null }>;
}

async function convertSheets(path: string): Promise<string> {
  const { read, utils } = await import('@e965/xlsx');
  const { SheetNames, Sheets } = read(await readFile(path), { cellDates: true });
  const sections = SheetNames.map((name) => {
    const sheet = Sheets[name];
    const rows = sheet ? utils.sheet_to_json<Cell[]>(sheet, { header: 1, blankrows: false, raw: false }) : [];
    const table = toMarkdownTable(rows);
    return table && `## ${name}\n\n${table}`;
  });
  return sections.filter(Boolean).join('\n\n');
}

const decodeXml = (text: string) =>
  text.replace(/&(amp|lt|gt|quot|apos);/g, (_entity, name: string) => XML_ENTITIES[name] ?? '');
const XML_ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** One line for each paragraph of a slide. */
function slideText(xml: string): string {
  const lines = xml
    .split('</a:p>')
    .map((paragraph) =>
      [...paragraph.matchAll(/<a:t(?: [^<>]*)?>([^<]*)<\/a:t>/g)].map(([, text = '']) => decodeXml(text)).join(''),
    );
  return lines.filter((line) => line.trim()).join('\n\n');
}

interface SlideArchive {
  FullPaths: string[];
  FileIndex: { content?: Uint8Array }[];
}

async function convertSlides(path: string): Promise<string> {
  const { CFB } = await import('@e965/xlsx');
  const archive: SlideArchive = CFB.read(await readFile(path), { type: 'buffer' });
  const slides = archive.FullPaths.flatMap((name, index) => {
    const number = /ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1];
    const content = archive.FileIndex[index]?.content;
    return number && content
      ? [{ number: Number(number), text: slideText(Buffer.from(content).toString('utf8')) }]
      : [];
  });
  return slides
    .toSorted((a, b) => a.number - b.number)
    .filter(({ text }) => text)
    .map(({ number, text }) => `## Slide ${number}\n\n${text}`)
    .join('\n\n');
}

const CONVERTERS: Readonly<Record<string, (path: string) => Promise<string>>> = {
  '.docx': convertWord,
  '.xlsx': convertSheets,
  '.xls': convertSheets,
  '.pptx': convertSlides,
  '.pdf': convertPdf,
};

/** A document's text for the model; empty when it holds none. */
export async function convertOfficeToMarkdown(path: string): Promise<string> {
  const extension = extname(path).toLowerCase();
  const convert = CONVERTERS[extension];
  if (!convert) throw new Error(`${extension} files are not supported; save the document in a newer format`);
  return (await convert(path)).trim();
}
