import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { engineError } from '@velto/shared/i18n/engine-error';
import { Archive } from './documents/archive.ts';
import { readOpenDocument } from './documents/open-document.ts';
import { readOpenSheets } from './documents/open-sheets.ts';
import { readSlides } from './documents/slides.ts';
import { readWord } from './documents/word.ts';
import { convertPdf } from './pdf-to-text.ts';

/** What older programs write, and newer ones around a document with a password. */
const isOldFormat = (bytes: Buffer) => bytes.toString('hex', 0, 4) === 'd0cf11e0';
const isArchive = (bytes: Buffer) => bytes.toString('latin1', 0, 2) === 'PK';

type Reader = (bytes: Buffer) => string | Promise<string>;

const parts =
  (read: (archive: Archive) => string): Reader =>
  (bytes) => {
    if (isOldFormat(bytes)) throw engineError('engine.document.locked');
    return read(new Archive(bytes));
  };

const sheets: Reader = async (bytes) => {
  if (isArchive(bytes)) new Archive(bytes).checkSize();
  const { readSheets } = await import('./documents/sheets.ts');
  return readSheets(bytes);
};

/** Some programs give the name of the new format to a file of an old one, or to a web page. */
const workbook: Reader = async (bytes) => {
  if (!isArchive(bytes)) return sheets(bytes);
  const { readWorkbook } = await import('./documents/workbook.ts');
  return readWorkbook(new Archive(bytes));
};

/** By ending; templates and documents with macros are built alike. */
const READERS: readonly [string, Reader][] = [
  ['docx docm dotx', parts(readWord)],
  ['pptx pptm ppsx potx', parts(readSlides)],
  ['odt ott odp otp', parts(readOpenDocument)],
  ['xlsx xlsm xltx', workbook],
  ['ods ots', parts(readOpenSheets)],
  ['xls xlsb', sheets],
];

/** A document's text for the model; empty when it holds none. */
export async function convertOfficeToMarkdown(path: string): Promise<string> {
  const extension = extname(path).toLowerCase();
  if (extension === '.pdf') return (await convertPdf(path)).trim();
  const read = READERS.find(([endings]) => endings.split(' ').includes(extension.slice(1)))?.[1];
  if (!read) throw engineError('engine.document.unknownFormat', { extension });
  const text = await read(await readFile(path));
  return text.replace(/\n{3,}/g, '\n\n').trim();
}
