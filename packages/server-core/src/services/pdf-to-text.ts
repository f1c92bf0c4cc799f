import { writeFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { engineError } from '@velto/shared/i18n/say';
import { IMAGE_LIMITS } from '@velto/shared/utils/content/image-limits';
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
  /** None for one that is encrypted: anybody may be able to read it, but providers refuse it. */
  pages?: number;
}

type Target = Parameters<PDFPageProxy['render']>[0];

interface Drawing {
  canvas: NonNullable<Target['canvas']> & { encode(kind: 'jpeg', quality: number): Promise<Buffer> };
  context: NonNullable<Target['canvasContext']>;
}

/** What the library brings along where there is no browser. */
interface CanvasFactory {
  create(width: number, height: number): Drawing;
}

/** As large as models make use of it. */
async function drawPage(page: PDFPageProxy, factory: CanvasFactory): Promise<Buffer> {
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: IMAGE_LIMITS.OPTIMAL_EDGE / Math.max(width, height) });
  const { canvas, context } = factory.create(viewport.width, viewport.height);
  await page.render({ canvas, canvasContext: context, viewport }).promise;
  return canvas.encode('jpeg', IMAGE_LIMITS.JPEG_QUALITY_HIGH);
}

/** Some seconds remain for the text of the others. */
const DRAWING_MS = 30_000;

/** Pages without words are drawn into files whose names begin with `drawingsTo`. */
export async function readPdf(bytes: Buffer, drawingsTo?: string): Promise<PdfText> {
  const startedAt = performance.now();
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  // The library refuses a folder that ends with a backslash.
  const folderOf = (name: string) =>
    `${fileURLToPath(new URL(`../../${name}`, import.meta.resolve('pdfjs-dist/legacy/build/pdf.mjs')))}/`;
  const pdf = await getDocument({
    data: new Uint8Array(bytes),
    // Without these tables much Chinese, Japanese and Korean text comes out empty.
    cMapUrl: folderOf('cmaps'),
    standardFontDataUrl: folderOf('standard_fonts'),
    // Unpacks the pictures of many scanners.
    wasmUrl: folderOf('wasm'),
    verbosity: 0,
  }).promise.catch((error: unknown) => {
    if ((error as Error).name === 'PasswordException') throw engineError('engine.document.locked');
    // The library's own errors lose their words on the way out of a thread.
    throw new Error(messageOf(error), { cause: String(error) });
  });
  let text = '';
  let hasWords = false;
  for (let number = 1; number <= pdf.numPages && text.length < MOST_CHARACTERS; number++) {
    const head = `\n\n## Page ${number}\n\n`;
    text += head;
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
    if (drawingsTo && text.endsWith(head) && performance.now() - startedAt < DRAWING_MS) {
      const path = `${drawingsTo}-${number}.jpg`;
      // Not every machine has the library that draws.
      const drawing = await drawPage(page, pdf.canvasFactory as CanvasFactory).catch(() => undefined);
      if (!drawing) continue;
      await writeFile(path, drawing);
      text += `[Picture of this page: ${path}]`;
      hasWords = true;
    }
  }
  const { info } = await pdf.getMetadata();
  const isEncrypted = Boolean((info as { EncryptFilterName?: string }).EncryptFilterName);
  return { text: hasWords ? text.trim() : '', pages: isEncrypted ? undefined : pdf.numPages };
}
