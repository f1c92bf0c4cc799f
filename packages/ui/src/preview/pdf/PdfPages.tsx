import { useVirtualizer } from '@tanstack/react-virtual';
import type { RenderTask } from 'pdfjs-dist';
import {
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type MouseEvent,
  type Ref,
} from 'react';
import { Page, usePageContext } from 'react-pdf';
import { isWebAddress } from '../../markdown/links.ts';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { FailureNotice } from '../viewers/Loaded.tsx';
import { markQuery } from './pdf-search.ts';

/** A file of a few lines can repeat its drawings endlessly, and every repetition takes memory. */
const MOST_DRAWINGS = 3_000_000;
const PATIENCE_MS = 30_000;

interface InnerTask {
  operatorList: { fnArray: unknown[] };
}

/** The library tells nobody how far it is, so its own list is looked at. */
function endLate(task: RenderTask): () => void {
  const start = performance.now();
  const watch = setInterval(() => {
    const { _internalRenderTask: inner } = task as unknown as { _internalRenderTask: InnerTask };
    if (inner.operatorList.fnArray.length > MOST_DRAWINGS || performance.now() - start > PATIENCE_MS) task.cancel();
  }, 200);
  return () => clearInterval(watch);
}

/** The library's own canvas is always drawn by the window; without a context at hand, a worker draws it. */
function PageCanvas() {
  const { page, scale = 1, rotate } = usePageContext()!;
  const place = useRef<HTMLCanvasElement>(null);
  const [hasFailed, setFailed] = useState(false);
  const [timesLost, setTimesLost] = useState(0);
  useEffect(() => {
    const canvas = place.current;
    if (!page || !canvas) return undefined;
    const viewport = page.getViewport({ scale: scale * devicePixelRatio, rotation: rotate ?? page.rotate });
    canvas.width = viewport.width;
    canvas.height = viewport.height;
    const task = page.render({ canvas, viewport });
    // The browser's drawing began anew, and all canvases are black.
    canvas.addEventListener('contextrestored', () => setTimesLost(timesLost + 1), { once: true });
    let isCurrent = true;
    const endWatch = endLate(task);
    task.promise.catch(() => isCurrent && setFailed(true)).finally(endWatch);
    return () => {
      isCurrent = false;
      endWatch();
      task.cancel();
    };
  }, [page, scale, rotate, timesLost]);
  return hasFailed ? <FailureNotice /> : <canvas key={timesLost} ref={place} className="block w-full" />;
}

export const PAGE_GAP = 12;
const USUAL_PAGE_RATIO = 1.41;

export interface PdfPagesHandle {
  show: (index: number) => void;
}

/** The library looks for the signs of comments beside the page's address. */
const COMMENT_SIGN = `url("data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 20 20"><path d="M2 3h16v11H9l-4 4v-4H2z" fill="#fd5" stroke="#a70"/></svg>',
)}")`;

interface PdfPagesProps {
  count: number;
  width: number;
  scroller: HTMLElement;
  query: string;
  /** A page has its text, with the query's marks. */
  onText: () => void;
  ref: Ref<PdfPagesHandle>;
}

/** Only the pages in view are drawn. */
export function PdfPages({ count, width, scroller, query, onText, ref }: PdfPagesProps) {
  const { onOpenUrl } = usePlatform();
  // oxlint-disable-next-line react/incompatible-library -- nothing of it is handed to a memoised child
  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => scroller,
    estimateSize: () => width * USUAL_PAGE_RATIO,
    gap: PAGE_GAP,
    paddingStart: PAGE_GAP,
    paddingEnd: PAGE_GAP,
  });
  useImperativeHandle(ref, () => ({ show: (index) => virtualizer.scrollToIndex(index, { align: 'start' }) }));
  const drawText = useMemo(
    () => (query.trim() ? ({ str }: { str: string }) => markQuery(str, query) : undefined),
    [query],
  );
  // A link of the file is foreign: it takes the way of a link in an answer, never the browser's own.
  const openLink = (event: MouseEvent) => {
    const address = (event.target as Element).closest('a')?.getAttribute('href');
    if (!address) return;
    event.preventDefault();
    if (event.button <= 1 && isWebAddress(address)) onOpenUrl?.(address);
  };
  const waiting = <div style={{ height: width * USUAL_PAGE_RATIO }} />;
  return (
    <div
      role="presentation"
      className="relative mx-auto [&_mark]:bg-[rgb(255_200_0/0.4)] [&_mark]:text-transparent [&_.textAnnotation_img]:[content:var(--comment-sign)]"
      style={{ width, height: virtualizer.getTotalSize(), '--comment-sign': COMMENT_SIGN } as CSSProperties}
      onClickCapture={openLink}
      onAuxClickCapture={openLink}
    >
      {virtualizer.getVirtualItems().map(({ index, start }) => (
        <div
          key={index}
          ref={virtualizer.measureElement}
          data-index={index}
          className="ring-line absolute w-full bg-[#fff] ring-1"
          style={{ top: start }}
        >
          <Page
            pageNumber={index + 1}
            width={width}
            loading={waiting}
            renderMode="custom"
            customRenderer={PageCanvas}
            customTextRenderer={drawText}
            onRenderTextLayerSuccess={onText}
          />
        </div>
      ))}
    </div>
  );
}
