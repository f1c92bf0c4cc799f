import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';

type Texts = ReturnType<PDFPageProxy['streamTextContent']>;

/** No page that somebody reads has as many pieces. */
const MOST_PIECES = 20_000;

/** The worker can't be told to stop. It waits, though, as long as nobody reads on. */
function readStart(texts: Texts): Texts {
  const reader = texts.getReader();
  let left = MOST_PIECES;
  return new ReadableStream({
    async pull(stream) {
      const { value, done } = await reader.read();
      if (!done) stream.enqueue(value);
      left -= value?.items.length ?? 0;
      if (done || left <= 0) stream.close();
    },
    cancel: (reason) => reader.cancel(reason),
  });
}

/** A file of a few lines can repeat its text endlessly, and would fill the memory. */
export function limitText(pdf: PDFDocumentProxy): void {
  const getPage = pdf.getPage.bind(pdf);
  pdf.getPage = async (number) => {
    const page = await getPage(number);
    if (!Object.hasOwn(page, 'streamTextContent')) {
      const readAll = page.streamTextContent.bind(page);
      page.streamTextContent = (options) => readStart(readAll(options));
    }
    return page;
  };
}
