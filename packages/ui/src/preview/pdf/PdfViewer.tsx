/*
 * Shows a PDF from its bytes, with search, zoom and a password prompt. `Document` loads a copy of
 * the bytes; once that succeeds, the text limit is put on the document and it goes into state,
 * which brings up the search box and the pages. The search names a page, the page list scrolls to
 * it, and the page reports back when its text is ready, so that the match can be moved to the
 * middle of the view.
 */
import { LockKeyhole } from 'lucide-react';
import type { PDFDocumentProxy } from 'pdfjs-dist';
// oxlint-disable-next-line import/default -- the bundler answers with the file's address
import workerUrl from 'pdfjs-dist/build/pdf.worker.min.mjs?url';
import { useCallback, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Document, PasswordResponses, pdfjs } from 'react-pdf';
import 'react-pdf/dist/Page/AnnotationLayer.css';
import 'react-pdf/dist/Page/TextLayer.css';
import { FailureNotice, LoadingNotice } from '../viewers/Loaded.tsx';
import { ZoomControls } from '../viewers/ZoomControls.tsx';
import { limitText } from './limit-text.ts';
import { PAGE_GAP, PdfPages, type PdfPagesHandle } from './PdfPages.tsx';
import { PdfSearch } from './PdfSearch.tsx';
// oxlint-disable-next-line import/default -- as above
import rendererUrl from './renderer-worker.ts?worker&url';

/**
 * Lives from the moment the library asks for a password until the load succeeds or fails.
 */
interface PasswordRequest {
  wasWrong: boolean;
  answer: (password: string) => void;
}

/** The password goes to the reader of the file and is kept nowhere. */
function PdfPassword({ wasWrong, answer }: PasswordRequest) {
  const { t } = useTranslation();
  return (
    <form
      className="bg-paper absolute inset-0 flex flex-col items-center justify-center gap-3 p-6 text-center"
      action={(fields) => answer(fields.get('password') as string)}
    >
      <LockKeyhole className="text-faint size-7" strokeWidth={1.25} />
      <p role="alert" className={wasWrong ? 'text-destructive-ink' : 'text-muted'}>
        {t(wasWrong ? 'preview.pdfWrongPassword' : 'preview.pdfLocked')}
      </p>
      <div className="flex gap-2">
        <input
          required
          name="password"
          type="password"
          autoComplete="off"
          aria-label={t('credential.password')}
          placeholder={t('credential.password')}
          className="border-line placeholder:text-faint h-8 w-48 rounded-md border px-2.5"
        />
        <button type="submit" className="bg-foreground text-background h-8 rounded-md px-3 font-medium">
          {t('common.open')}
        </button>
      </div>
    </form>
  );
}

// Set while the module loads, so that both addresses are in place before the first document is
// opened.
pdfjs.GlobalWorkerOptions.workerSrc = workerUrl;
/** A plan or a plot can have a million lines, and a few dashed ones can be as many: the window would stand still. */
pdfjs.GlobalWorkerOptions.rendererSrc = rendererUrl;

/** Without these, East Asian text and most scans stay blank. The build puts them beside the page. */
const OPTIONS = {
  cMapUrl: new URL('pdf/cmaps/', document.baseURI).href,
  wasmUrl: new URL('pdf/wasm/', document.baseURI).href,
};

/**
 * In CSS pixels and before zoom, so an enlarged page can be wider than this.
 */
const MAX_FITTED_WIDTH = 860;

/** Goes to a page, and on to its first match once the page has its text. */
function usePageJumps(scroller: HTMLElement | null) {
  const pages = useRef<PdfPagesHandle>(null);
  // Index of the page whose first match is still to be shown, or undefined when no jump is
  // pending. It is a ref because changing it needs no new render.
  const wanted = useRef<number>(undefined);
  // Runs right after a jump and again whenever a page gets its text. Until the mark exists,
  // `wanted` is left alone so that a later call can finish the jump. Clearing it afterwards keeps
  // pages whose text arrives later from scrolling the reader back.
  const revealMatch = useCallback(() => {
    const mark = scroller?.querySelector(`[data-index="${wanted.current}"] mark`);
    if (!scroller || !mark) return;
    wanted.current = undefined;
    // Distance of the mark from the scroller's upper edge. A mark 700 px below it, in a scroller
    // 600 px high, scrolls by 700 - 300 = 400 px and ends up in the middle.
    const below = mark.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    scroller.scrollBy({ top: below - scroller.clientHeight / 2 });
  }, [scroller]);
  const showMatch = useCallback(
    (index: number) => {
      // Has to be set before `revealMatch` runs, which looks for a mark on this page only. If the
      // page already has one, the jump to its top is left out.
      wanted.current = index;
      if (!scroller?.querySelector(`[data-index="${index}"] mark`)) pages.current?.show(index);
      revealMatch();
    },
    [scroller, revealMatch],
  );
  return { pages, showMatch, revealMatch };
}

/**
 * The `file` object is memoised because `Document` loads again when it is given a different one;
 * `OPTIONS` is a module constant for the same reason.
 */
export default function PdfViewer({ bytes }: { bytes: Uint8Array }) {
  const { t } = useTranslation();
  // The library takes the buffer away to its worker.
  const file = useMemo(() => ({ data: bytes.slice() }), [bytes]);
  // State and not a ref: the width and the pages depend on this element, so a render must follow
  // once it is mounted.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [pdf, setPdf] = useState<PDFDocumentProxy>();
  const [scale, setScale] = useState(1);
  const [query, setQuery] = useState('');
  // A wrong password makes the library ask again, which replaces the request by one with
  // `wasWrong` set.
  const [request, setRequest] = useState<PasswordRequest>();
  const { pages, showMatch, revealMatch } = usePageJumps(scroller);
  // A scroller 1200 px wide leaves 1164, which is cut to 860, and a zoom of 2 makes that 1720. At
  // 600 px the pages are 564 wide.
  const width = Math.min((scroller?.clientWidth ?? 0) - 3 * PAGE_GAP, MAX_FITTED_WIDTH) * scale;
  return (
    <div className="bg-fill-1 relative flex h-full flex-col">
      {pdf && (
        // Over the pages it would cover a corner of each.
        <div className="border-line flex shrink-0 justify-end gap-2 border-b px-3 py-1.5">
          <PdfSearch
            key={pdf.fingerprints[0]}
            pdf={pdf}
            query={query}
            onQueryChange={setQuery}
            onShowPage={showMatch}
          />
          <ZoomControls
            scale={scale}
            onScale={(next) => setScale(Math.min(Math.max(next, 0.4), 3))}
            className="static shrink-0"
          />
        </div>
      )}
      <div ref={setScroller} tabIndex={0} className="isolate min-h-0 flex-1 overflow-auto outline-none">
        <Document
          file={file}
          options={OPTIONS}
          suspense={false}
          loading={<LoadingNotice />}
          error={<FailureNotice reason={t('preview.pdfUnreadable')} />}
          onPassword={(answer, why) => setRequest({ answer, wasWrong: why === PasswordResponses.INCORRECT_PASSWORD })}
          onItemClick={({ pageIndex }) => pages.current?.show(pageIndex)}
          onLoadError={() => setRequest(undefined)}
          onLoadSuccess={(loaded) => {
            setRequest(undefined);
            // Must come before `setPdf`: the search and the pages call `getPage` on this object,
            // and a page fetched earlier would give its text without the limit.
            limitText(loaded);
            setPdf(loaded);
          }}
        >
          {scroller && pdf && (
            <PdfPages ref={pages} count={pdf.numPages} onText={revealMatch} {...{ width, scroller, query }} />
          )}
        </Document>
      </div>
      {request && <PdfPassword {...request} />}
    </div>
  );
}
