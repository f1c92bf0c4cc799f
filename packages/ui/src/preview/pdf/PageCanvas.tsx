import { useEffect, useRef, useState } from 'react';
import { usePageContext } from 'react-pdf';
import { FailureNotice } from '../viewers/Loaded.tsx';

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
    task.promise.catch(() => isCurrent && setFailed(true));
    return () => {
      isCurrent = false;
      task.cancel();
    };
  }, [page, scale, rotate]);
  return hasFailed ? <FailureNotice /> : <canvas ref={place} className="block w-full" />;
}
