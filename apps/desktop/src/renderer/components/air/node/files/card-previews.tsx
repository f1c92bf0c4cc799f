/*
 * Chooses and runs the reader that turns the beginning of a file into a small preview for its
 * card. Pages and documents become HTML in a shrunken sandboxed frame, spreadsheets a short table,
 * PDFs the viewer, and the rest plain lines. The readers catch no errors: a rejected promise tells
 * the card that there is nothing to show.
 */
import { classifyFile, cn, DrawGuard, extensionOf } from '@velto/ui';
import { PdfViewer } from '@velto/ui/preview/lazy-viewers';
import { openWorkbook } from '@velto/ui/preview/tables/open-workbook';
import { Suspense, type ReactNode } from 'react';
import { readBytes, readStart, readText, toText } from '../../../../lib/read-file.ts';
import { FileFrame } from '../artefact/ArtefactFrame.tsx';
import { isPage } from './node-files.ts';

const SHEET_ROWS = 14;
const SHEET_COLUMNS = 8;
const TEXT_LINES = 22;
const TEXT_CHARACTERS = 4000;

/**
 * Laid out at 250% and scaled to 0.4, the page fills the card's width exactly. Its 880px become
 * 352px, just above the 320px at which the card cuts off.
 */
const shrunkPage = (html: string, title: string) => (
  <FileFrame html={html} title={title} className="h-[880px] w-[250%] origin-top-left scale-40" />
);

const readPage = async (path: string) => shrunkPage(await readText(path), path);

async function readDocument(path: string) {
  // Loaded only when a document is first previewed.
  const { docxToHtml } = await import('@velto/ui/preview/docx-to-html');
  return shrunkPage(await docxToHtml(await readBytes(path)), path);
}

async function readPdf(path: string) {
  const bytes = await readBytes(path);
  // Higher than the card, so that the viewer's own buttons fall outside it.
  return (
    <div className="h-[480px]">
      <DrawGuard text="">
        <Suspense>
          <PdfViewer bytes={bytes} />
        </Suspense>
      </DrawGuard>
    </div>
  );
}

async function readSheet(path: string) {
  const isText = ['csv', 'tsv'].includes(extensionOf(path));
  // Text tables make do with their start, but a workbook needs all its bytes: an xlsx file is a
  // zip, whose directory stands at the end. Only the first sheet is shown.
  const [sheet] = await openWorkbook(await (isText ? readStart : readBytes)(path), isText);
  const columns = sheet?.columns.slice(0, SHEET_COLUMNS) ?? [];
  // Empty rows go before the count, so they use up none of the 14. The first row left is styled as
  // the heading.
  const rows = sheet?.rows.filter((row) => Object.keys(row).length > 0).slice(0, SHEET_ROWS) ?? [];
  return (
    <table className="tabular w-full text-xs">
      <tbody>
        {rows.map((row, index) => (
          <tr key={index} className={cn('border-line border-b', index === 0 && 'bg-fill-1 font-semibold')}>
            {columns.map(({ key }) => (
              <td key={key} className="max-w-40 truncate px-3 py-1">
                {String(row[key] ?? '')}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

async function readLines(path: string) {
  // The cut by characters bounds a file that is one endless line. The limit of split drops the
  // further lines rather than joining them to the last.
  const lines = toText(await readStart(path))
    .slice(0, TEXT_CHARACTERS)
    .split('\n', TEXT_LINES);
  return (
    <pre className="text-muted p-3 pb-6 font-mono text-xs wrap-anywhere whitespace-break-spaces">
      {lines.join('\n')}
    </pre>
  );
}

const READERS = {
  document: readDocument,
  pdf: readPdf,
  spreadsheet: readSheet,
  markdown: readLines,
  json: readLines,
  code: readLines,
  text: readLines,
  image: undefined,
};

/** What reads the beginning of such a file; none for a kind that has no preview. */
export function previewReaderOf(path: string): ((path: string) => Promise<ReactNode>) | undefined {
  // Asked first, so that a page is drawn as one and not by the type classifyFile gives it.
  if (isPage(path)) return readPage;
  const { type } = classifyFile(path);
  return type ? READERS[type] : undefined;
}
