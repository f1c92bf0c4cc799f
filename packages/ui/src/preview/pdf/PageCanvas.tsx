import { useEffect, useRef, useState } from 'react';
import { usePageContext } from 'react-pdf';
import { FailureNotice } from '../viewers/Loaded.tsx';

/** A file of a few lines can repeat its drawings endlessly, and every repetition takes memory. */
const PATIENCE_MS = 30_000;

/** The library's own canvas is always drawn by the window; without a context at hand, a worker draws it. */
export function PageCanvas() {
  const { page, scale = 1, rotate } = usePageContext()!;
  const place = useRef<HTMLCanvasElement>(null);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    const canvas = place.current;
    if (!page || !canvas) return undefined;
    const viewport = page.getViewport({ scale: scale * devicePixelRatio, rotation: rotate ?? page.rotate });
    canvas.width = viewport.width;
    canvas.height = viewport.height;
    const task = page.render({ canvas, viewport });
    let isCurrent = true;
    const timer = setTimeout(() => task.cancel(), PATIENCE_MS);
    task.promise.catch(() => isCurrent && setFailed(true)).finally(() => clearTimeout(timer));
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      task.cancel();
    };
  }, [page, scale, rotate]);
  return hasFailed ? <FailureNotice /> : <canvas ref={place} className="block w-full" />;
}
