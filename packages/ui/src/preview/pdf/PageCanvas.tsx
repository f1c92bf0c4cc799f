import type { RenderTask } from 'pdfjs-dist';
import { useEffect, useRef, useState } from 'react';
import { usePageContext } from 'react-pdf';
import { FailureNotice } from '../viewers/Loaded.tsx';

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
export function PageCanvas() {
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
