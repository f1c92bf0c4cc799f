/*
 * Shows a PDF as a scrolling column of pages that can be zoomed. The document loads from a copy of
 * the bytes, its page count then sizes a virtualized list, and pages near the view are drawn at
 * the fitted width times the scale. The scrolling element is shared: it gives the width to fit and
 * tells the list what is in view.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
// oxlint-disable-next-line import/default -- the bundler answers with the file's address
import workerUrl from 'pdfjs-dist/build/pdf.worker.min.mjs?url';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Document, Page, pdfjs } from 'react-pdf';
import 'react-pdf/dist/Page/TextLayer.css';
import { FailureNotice, LoadingNotice } from './Loaded.tsx';
import { ZoomControls } from './ZoomControls.tsx';

// Has to be set before a document is loaded, as the library starts its worker from this address.
pdfjs.GlobalWorkerOptions.workerSrc = workerUrl;

/** Without these, East Asian text and most scans stay blank. The build puts them beside the page. */
const OPTIONS = {
  cMapUrl: new URL('pdf/cmaps/', document.baseURI).href,
  wasmUrl: new URL('pdf/wasm/', document.baseURI).href,
};

const GAP = 12;
const MAX_FITTED_WIDTH = 860;
/**
 * Height by width, used until a page has been measured: at a width of 860 a page is first taken to
 * be about 1213px high.
 */
const USUAL_PAGE_RATIO = 1.41;

function Pages({ count, width, scroller }: { count: number; width: number; scroller: HTMLElement }) {
  // oxlint-disable-next-line react/incompatible-library -- nothing of it is handed to a memoised child
  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => scroller,
    estimateSize: () => width * USUAL_PAGE_RATIO,
    gap: GAP,
    paddingStart: GAP,
    paddingEnd: GAP,
  });
  // As high as the estimate, so the list doesn't collapse and scroll away while a page is being
  // drawn.
  const waiting = <div style={{ height: width * USUAL_PAGE_RATIO }} />;
  return (
    <div className="relative mx-auto" style={{ width, height: virtualizer.getTotalSize() }}>
      {virtualizer.getVirtualItems().map(({ index, start }) => (
        <div
          key={index}
          ref={virtualizer.measureElement}
          data-index={index}
          className="ring-line absolute w-full bg-[#fff] ring-1"
          style={{ top: start }}
        >
          <Page pageNumber={index + 1} width={width} renderAnnotationLayer={false} loading={waiting} />
        </div>
      ))}
    </div>
  );
}

/** Only the pages in view are drawn. */
export default function PdfViewer({ bytes }: { bytes: Uint8Array }) {
  const { t } = useTranslation();
  // The library takes the buffer away to its worker.
  const file = useMemo(() => ({ data: bytes.slice() }), [bytes]);
  // Held as state and not as a ref, because its arrival must cause another render: the pages wait
  // for the element, and the width is read from it.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [count, setCount] = useState(0);
  // 1 is the fitted width. The controls keep it between 0.4 and 3, and pages get a new width from
  // it instead of being stretched by a transform.
  const [scale, setScale] = useState(1);
  const [isLocked, setLocked] = useState(false);
  if (isLocked) return <FailureNotice reason={t('preview.pdfLocked')} />;
  // A gap on either side and one to spare: a box of 800 gives 764, and one of 1000 gives 860
  // rather than 964. Before the element exists this is negative, but then no pages are drawn.
  const fitted = Math.min((scroller?.clientWidth ?? 0) - 3 * GAP, MAX_FITTED_WIDTH);
  return (
    <div className="bg-fill-1 relative h-full">
      <div ref={setScroller} tabIndex={0} className="h-full overflow-auto outline-none">
        <Document
          file={file}
          options={OPTIONS}
          suspense={false}
          loading={<LoadingNotice />}
          error={<FailureNotice reason={t('preview.pdfUnreadable')} />}
          onPassword={() => setLocked(true)}
          onLoadSuccess={({ numPages }) => setCount(numPages)}
        >
          {scroller && <Pages count={count} width={fitted * scale} scroller={scroller} />}
        </Document>
      </div>
      {count > 0 && <ZoomControls scale={scale} onScale={(next) => setScale(Math.min(Math.max(next, 0.4), 3))} />}
    </div>
  );
}
