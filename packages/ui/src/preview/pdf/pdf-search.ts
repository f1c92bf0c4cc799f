import type { PDFDocumentProxy } from 'pdfjs-dist';
import { useEffect, useState } from 'react';

/** Lines and words are cut into pieces anywhere, so white space says nothing. */
const comparable = (text: string) => text.toLowerCase().replaceAll(/\s/g, '');

const readPages = new WeakMap<PDFDocumentProxy, string[]>();

async function textOfPage(pdf: PDFDocumentProxy, index: number): Promise<string> {
  const { items } = await (await pdf.getPage(index + 1)).getTextContent();
  return comparable(items.map((item) => ('str' in item ? item.str : '')).join(''));
}

/** The indexes of the pages that hold the query; absent while they are read. */
export function usePagesWith(pdf: PDFDocumentProxy, query: string): number[] | undefined {
  const wanted = comparable(query);
  const [found, setFound] = useState<{ wanted: string; pages: number[] }>();
  useEffect(() => {
    if (!wanted) return undefined;
    let isCurrent = true;
    const texts = readPages.get(pdf) ?? [];
    readPages.set(pdf, texts);
    const search = async () => {
      for (let index = 0; index < pdf.numPages; index++) {
        // A damaged page must not hide what the others hold.
        texts[index] ??= await textOfPage(pdf, index).catch(() => '');
        if (!isCurrent) return;
      }
      setFound({ wanted, pages: texts.flatMap((text, index) => (text.includes(wanted) ? index : [])) });
    };
    void search();
    return () => {
      isCurrent = false;
    };
  }, [pdf, wanted]);
  return found?.wanted === wanted ? found.pages : undefined;
}

const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

/** A piece of a page's text as markup, with the query marked. */
export function markQuery(text: string, query: string): string {
  const pattern = query.trim().replaceAll(/[^\p{L}\p{N}\s]/gu, (sign) => `\\u{${sign.codePointAt(0)!.toString(16)}}`);
  return text
    .split(new RegExp(`(${pattern})`, 'giu'))
    .map((part, index) => (index % 2 ? `<mark>${escapeHtml(part)}</mark>` : escapeHtml(part)))
    .join('');
}
