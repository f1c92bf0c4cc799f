/*
 * Lets its content be zoomed and moved, and shows an image that way. All input ends in one view, a
 * scale and an offset in pixels from the middle of the pane, which is written out as a CSS
 * transform. The wheel zooms around the pointer, while keys and buttons zoom around the middle.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react';
import { ZOOM_STEP, ZoomControls } from './ZoomControls.tsx';

const FITTED = { scale: 1, x: 0, y: 0 };
type View = typeof FITTED;

/** What lies at the given distance from the middle stays where it is. */
function zoomed(view: View, factor: number, x = 0, y = 0): View {
  // Growth is taken from the clamped scale, so at either limit it is 1 and further zooming doesn't
  // shift the picture. Doubling from the fitted view at x = 100 gives an offset of -100, and what
  // lay at 100 is drawn at -100 + 2 * 100, again 100.
  const scale = Math.min(Math.max(view.scale * factor, 0.25), 16);
  const growth = scale / view.scale;
  return { scale, x: x - (x - view.x) * growth, y: y - (y - view.y) * growth };
}

/** The wheel or a pinch zooms, a drag moves, a double click fits again. */
export function ZoomPane({ children }: { children: ReactNode }) {
  const [view, setView] = useState(FITTED);
  const pane = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = pane.current!;
    const zoom = (event: WheelEvent) => {
      event.preventDefault();
      const { left, top, width, height } = element.getBoundingClientRect();
      // The exponent makes equal turns cancel out: a delta of 100 scales by about 0.82, and -100
      // by about 1.22. Browsers report a trackpad pinch as a wheel with Ctrl and small deltas,
      // hence the smaller divisor.
      const factor = Math.exp(-event.deltaY / (event.ctrlKey ? 100 : 500));
      // The listener is attached once, so it must work from the state it is handed; a view read
      // from outside would stay the first one.
      setView((old) => zoomed(old, factor, event.clientX - left - width / 2, event.clientY - top - height / 2));
    };
    // React listens to the wheel passively, and a pinch would zoom the whole window too.
    element.addEventListener('wheel', zoom, { passive: false });
    return () => element.removeEventListener('wheel', zoom);
  }, []);
  // Going to 1 also drops the offset, so the content is centred again.
  const setScale = (scale: number) => setView(scale === 1 ? FITTED : zoomed(view, scale / view.scale));
  // `movementX` counts the screen's pixels, which are not the page's in a zoomed window.
  const pointer = useRef({ x: 0, y: 0 });
  const grab = ({ currentTarget, pointerId, clientX, clientY, isPrimary }: PointerEvent) => {
    // A second finger is ignored, or the content would jump between the two.
    if (!isPrimary) return;
    currentTarget.setPointerCapture(pointerId);
    pointer.current = { x: clientX, y: clientY };
  };
  const move = ({ currentTarget, pointerId, clientX, clientY, isPrimary }: PointerEvent) => {
    // The capture lasts from press to release, which keeps mere hovering from moving anything.
    if (!isPrimary || !currentTarget.hasPointerCapture(pointerId)) return;
    // Read before the ref is overwritten, because the updater below may run later and would then
    // find no distance.
    const last = pointer.current;
    pointer.current = { x: clientX, y: clientY };
    setView((old) => ({ ...old, x: old.x + clientX - last.x, y: old.y + clientY - last.y }));
  };
  const zoomByKey = (event: KeyboardEvent) => {
    const larger = view.scale * ZOOM_STEP;
    // "=" shares its key with "+" on many keyboards. Other keys find nothing here and keep their
    // usual effect.
    const scale = { '+': larger, '=': larger, '-': view.scale / ZOOM_STEP, '0': 1 }[event.key];
    if (!scale) return;
    event.preventDefault();
    setScale(scale);
  };
  return (
    <div className="relative h-full" onKeyDown={zoomByKey}>
      <div
        ref={pane}
        tabIndex={0}
        className="h-full cursor-grab touch-none overflow-hidden outline-none select-none active:cursor-grabbing"
        onPointerDown={grab}
        onPointerMove={move}
        onDoubleClick={() => setView(FITTED)}
      >
        <div
          className="size-full p-6"
          style={{ transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})` }}
        >
          {children}
        </div>
      </div>
      <ZoomControls scale={view.scale} onScale={setScale} />
    </div>
  );
}

/** Keeps transparent parts visible in light and dark. */
const CHECKERBOARD = { background: 'repeating-conic-gradient(#80808014 0 25%, transparent 0 50%) 0 0 / 22px 22px' };

/**
 * Keyed by its source, so another image starts fitted and doesn't inherit the zoom of the last.
 */
export function ImageViewer({ src, alt }: { src: string; alt: string }) {
  return (
    <div className="h-full" style={CHECKERBOARD}>
      <ZoomPane key={src}>
        <img src={src} alt={alt} draggable={false} className="size-full object-contain drop-shadow-[0_2px_6px_#0003]" />
      </ZoomPane>
    </div>
  );
}
