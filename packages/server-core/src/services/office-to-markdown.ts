/*
 * Finds out what kind of document some bytes are and has the matching reader turn them into text.
 * The bytes decide first, and the ending of the name only where they say nothing. Archives and
 * compound files are then looked into once more to choose among their formats. Mails call back
 * into the same path for their attachments, so documents can be nested. Undefined means that this
 * is no known document, while a locked one throws.
 */
import { extname } from 'node:path';
import { engineError } from '@velto/shared/i18n/say';
import { i18n } from '@velto/shared/i18n/instance';
import { decodeText } from '@velto/shared/utils/content/decode-text';
import { documentKindOf, type DocumentKind } from './document-kind.ts';
import { Archive } from './documents/archive.ts';
import { readOpenDocument } from './documents/open-document.ts';
import { readOpenSheets } from './documents/open-sheets.ts';
import { readOldFrames } from './documents/print-frame.ts';
import { readSlides } from './documents/slides.ts';
import { readWord } from './documents/word.ts';
import { readPdf } from './pdf-to-text.ts';

export interface DocumentText {
  /** Empty when it holds none. */
  text: string;
  /** Of a PDF, which models may be shown as it is. */
  pages?: number;
}

type Text = string | Promise<string>;
type ArchiveReader = (archive: Archive, bytes: Buffer) => Text;

const readLibrarySheets = async (archive: Archive, bytes: Buffer): Promise<string> => {
  // The library unpacks the bytes by itself, so the size has to be checked before it gets them.
  archive.checkSize();
  const { readSheets } = await import('./documents/sheets.ts');
  return readSheets(bytes);
};
const readExcel: ArchiveReader = async (archive, bytes) => {
  // A main part in binary form goes to the library; all others are read from the archive directly.
  if (archive.mainPart?.endsWith('.bin')) return readLibrarySheets(archive, bytes);
  const { readWorkbook } = await import('./documents/workbook.ts');
  return readWorkbook(archive);
};

/**
 * By the folder of its main part, or by what it says of itself. Its ending counts only where it says nothing: files lose
 * theirs on their way.
 */
const ARCHIVES: readonly [string, string, ArchiveReader][] = [
  ['word', 'docx docm dotx dotm', readWord],
  ['ppt', 'pptx pptm ppsx ppsm potx potm', readSlides],
  ['xl', 'xlsx xlsm xltx xltm xlsb', readExcel],
  ['opendocument.text', 'odt ott', readOpenDocument],
  ['opendocument.presentation', 'odp otp', readOpenDocument],
  ['opendocument.graphics', 'odg otg', readOpenDocument],
  ['opendocument.spreadsheet', 'ods ots', readOpenSheets],
];

function readArchive(bytes: Buffer, extension: string): Text | undefined {
  const archive = new Archive(bytes);
  if (archive.read('META-INF/manifest.xml').includes('encryption-data')) throw engineError('engine.document.locked');
  // A main part `word/document.xml` gives `word`. Without one, the `mimetype` entry is taken, such
  // as `application/vnd.oasis.opendocument.text`, which is why the rows are compared with
  // `includes`.
  const kind = archive.mainPart?.split('/')[0] || archive.read('mimetype');
  const row =
    ARCHIVES.find(([name]) => kind.includes(name)) ??
    ARCHIVES.find(([, endings]) => endings.split(' ').includes(extension));
  return row?.[2](archive, bytes);
}

/** What Microsoft's programs wrote until 2007, mails of Outlook, and newer documents with a password. */
async function readCompound(bytes: Buffer): Promise<string | undefined> {
  // Each reader is imported only when its format turns up, so other documents do not pay for
  // loading it.
  const { Compound } = await import('./documents/compound.ts');
  const file = new Compound(bytes);
  // Comes first, so that a locked document is reported as such and not as an unknown one.
  if (file.has('EncryptedPackage')) throw engineError('engine.document.locked');
  if (file.has('WordDocument')) return (await import('./documents/old-word.ts')).readOldWord(file);
  if (file.has('PowerPoint Document')) return (await import('./documents/old-slides.ts')).readOldSlides(file);
  if (file.has('__properties_version1.0')) {
    return (await import('./documents/mail.ts')).readOutlookMail(file, readAttached);
  }
  // Without either stream this is some other compound file, which counts as no document.
  if (!file.has('Workbook') && !file.has('Book')) return undefined;
  const { readSheets: readOldSheets } = await import('./documents/sheets.ts');
  return `${readOldSheets(bytes)}\n\n${readOldFrames(file.read('Workbook'))}`;
}

type Reader = (
  bytes: Buffer,
  extension: string,
  drawingsTo?: string,
) => Text | Promise<string | DocumentText | undefined> | undefined;

const READERS: Readonly<Record<DocumentKind, Reader>> = {
  archive: readArchive,
  compound: readCompound,
  // Of these readers only this one draws pages, so the others leave `drawingsTo` aside.
  pdf: (bytes, _extension, drawingsTo) => readPdf(bytes, drawingsTo),
  richText: async (bytes) => (await import('./documents/rich-text.ts')).readRichText(bytes),
};

const readSheets: Reader = async (bytes) => (await import('./documents/sheets.ts')).readSheets(bytes);
const readMail: Reader = async (bytes) => (await import('./documents/mail.ts')).readMail(bytes, readAttached);

/** Programs write plain text, a page, or one packed like a mail, and call it a document of Word. */
const readPage: Reader = async (bytes, extension) => {
  const text = decodeText(bytes, i18n.language);
  // Text holds no NUL character, so these bytes are something else under a wrong ending.
  if (text.includes('\0')) return undefined;
  // A first line such as `MIME-Version: 1.0` looks like the header of a mail. This has to be
  // tested before the tags, since a packed page holds them too.
  if (/^[\w-]+: /.test(text)) return readMail(bytes, extension);
  return text.includes('</') ? (await import('./documents/mail.ts')).pageToText(text) : text;
};

const TEXT_READERS: Readonly<Record<string, Reader>> = {
  eml: readMail,
  mht: readMail,
  mhtml: readMail,
  doc: readPage,
  docx: readPage,
  odt: readPage,
  xls: readSheets,
  xlsx: readSheets,
  ods: readSheets,
};

/** Its text for the model; nothing for what is no document. */
export async function readDocument(
  name: string,
  bytes: Buffer,
  drawingsTo?: string,
): Promise<DocumentText | undefined> {
  // `Report.DOCX` gives `docx`, and a name without an ending gives an empty string.
  const extension = extname(name).slice(1).toLowerCase();
  const kind = documentKindOf(bytes);
  // A PDF named `a.doc` is still read as a PDF; `TEXT_READERS` is asked only when the bytes show
  // no kind.
  const found = await (kind ? READERS[kind] : TEXT_READERS[extension])?.(bytes, extension, drawingsTo);
  if (found === undefined) return undefined;
  const { text, pages } = typeof found === 'string' ? { text: found } : found;
  // Three or more line breaks in a row become two, so at most one empty line stays between
  // paragraphs.
  return { text: text.replace(/\n{3,}/g, '\n\n').trim(), pages };
}

/** Of a file in a mail, which nobody can open by itself. */
async function readAttached(name: string, bytes: Buffer): Promise<string | undefined> {
  const document = await readDocument(name, bytes);
  // An attachment that is no document is taken as plain text unless it holds a zero byte. A
  // document without text stays an empty string and does not fall through to this.
  return document?.text ?? (bytes.includes(0) ? undefined : decodeText(bytes, i18n.language));
}
