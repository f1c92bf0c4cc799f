import { cn } from '@velto/ui';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { getHorizontalResizeGradientStyle, getResizeGradientStyle } from './resize-gradient.ts';

type Pointer = Pick<PointerEvent, 'clientX' | 'clientY' | 'button'>;

/** Where the pointer is on a handle's hit area; during a drag also beyond it. */
function usePointerOnHandle() {
  const ref = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<{ x: number; y: number; height: number }>();
  const [isDragging, setDragging] = useState(false);
  const follow = ({ clientX, clientY }: Pointer) => {
    const area = ref.current?.getBoundingClientRect();
    if (area) setPlace({ x: clientX - area.left, y: clientY - area.top, height: area.height });
  };
  const followDrag = useEffectEvent(follow);
  useEffect(() => {
    if (!isDragging) return undefined;
    const drag = new AbortController();
    const end = () => {
      setDragging(false);
      setPlace(undefined);
    };
    document.addEventListener('pointermove', (event) => followDrag(event), { signal: drag.signal });
    document.addEventListener('pointerup', end, { signal: drag.signal });
    document.addEventListener('pointercancel', end, { signal: drag.signal });
    return () => drag.abort();
  }, [isDragging]);
  // Pointer events: a handle prevents the press's default, after which the browser sends no mouse events.
  const handlers = {
    onPointerMove: follow,
    onPointerLeave: () => {
      if (!isDragging) setPlace(undefined);
    },
    onPointerDown: ({ button }: Pointer) => setDragging(button === 0),
  };
  return { ref, place, isDragging, handlers };
}

/** The glow of a handle between regions that stand side by side. */
export function useResizeGradient() {
  const { place, ...handle } = usePointerOnHandle();
  return { ...handle, mouseY: place?.y, gradientStyle: getResizeGradientStyle(place?.y, place?.height) };
}

/** The glow of a handle between regions that lie one above the other. */
export function useHorizontalResizeGradient() {
  const { place, ...handle } = usePointerOnHandle();
  return { ...handle, mouseX: place?.x, gradientStyle: getHorizontalResizeGradientStyle(place?.x) };
}

/** The keyboard has no place on the line, so its focus lights all of it. */
const FOCUS = 'in-[[role=separator]:focus-visible]:bg-accent! in-[[role=separator]:focus-visible]:opacity-100!';

/** The hit area of an upright separator, centred on it, with a glow that follows the pointer. */
export function ResizeGlow() {
  const { ref, handlers, gradientStyle } = useResizeGradient();
  return (
    <div ref={ref} className="absolute inset-y-0 left-1/2 flex w-2 -translate-x-1/2 justify-center" {...handlers}>
      <span className={cn('w-0.5', FOCUS)} style={gradientStyle} />
    </div>
  );
}

export function HorizontalResizeGlow() {
  const { ref, handlers, gradientStyle } = useHorizontalResizeGradient();
  return (
    <div ref={ref} className="absolute inset-x-0 top-1/2 flex h-3 -translate-y-1/2 items-center" {...handlers}>
      <span className={cn('h-0.5 flex-1', FOCUS)} style={gradientStyle} />
    </div>
  );
}
