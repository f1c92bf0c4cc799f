import { fileURLToPath } from 'node:url';
import { engineError } from '@velto/shared/i18n/engine-error';
import { messageOf } from '@velto/shared/utils/message-of';
import type { PDFPageProxy } from 'pdfjs-dist';

/** A file of a few lines can repeat its text endlessly, and would fill the memory. */
const MOST_CHARACTERS = 5_000_000;

/** As far as it says something. */
interface Note {
  fieldName?: string;
  fieldValue?: string | string[] | null;
  contentsObj?: { str: string };
}
const UNCHECKED = 'Off';

type Pieces = Awaited<ReturnType<PDFPageProxy['getTextContent']>>['items'];

const wordsOf = (pieces: Pieces) =>
  pieces.map((piece) => ('str' in piece ? piece.str + (piece.hasEOL ? '\n' : '') : '')).join('');

/** What was filled into a form or noted beside the text lies above the page. */
async function readNotes(page: PDFPageProxy): Promise<string> {
  const notes: Note[] = await page.getAnnotations();
  const lines = notes.flatMap(({ fieldName, fieldValue, contentsObj }) => {
    const value = [fieldValue].flat().join(', ');
    if (fieldName) return value && value !== UNCHECKED ? `- ${fieldName}: ${value}` : [];
    return contentsObj?.str.trim() ? `- Comment: ${contentsObj.str.trim()}` : [];
  });
  return lines.length > 0 ? `\n\n${[...new Set(lines)].join('\n')}` : '';
}

export interface PdfText {
  /** Empty where the pages are pictures. */
  text: string;
  pages: number;
}

export async function readPdf(bytes: Buffer): Promise<PdfText> {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  // Without these tables much Chinese, Japanese and Korean text comes out empty.
  const maps = new URL('../../cmaps/', import.meta.resolve('pdfjs-dist/legacy/build/pdf.mjs'));
  const pdf = await getDocument({
    data: new Uint8Array(bytes),
    cMapUrl: fileURLToPath(maps),
    verbosity: 0,
  }).promise.catch((error: unknown) => {
    if ((error as Error).name === 'PasswordException') throw engineError('engine.document.locked');
    // The library's own errors lose their words on the way out of a thread.
    throw new Error(messageOf(error), { cause: String(error) });
  });
  let text = '';
  let hasWords = false;
  for (let number = 1; number <= pdf.numPages && text.length < MOST_CHARACTERS; number++) {
    text += `\n\n## Page ${number}\n\n`;
    const page = await pdf.getPage(number);
    const reader = page.streamTextContent().getReader();
    for (let part = await reader.read(); !part.done && text.length < MOST_CHARACTERS; part = await reader.read()) {
      const words = wordsOf(part.value.items);
      text += words;
      hasWords ||= words.trim() !== '';
    }
    const notes = await readNotes(page);
    text += notes;
    hasWords ||= notes !== '';
  }
  return { text: hasWords ? text.trim() : '', pages: pdf.numPages };
}
