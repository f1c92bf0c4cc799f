import { cn } from '@velto/ui';
import { useHorizontalResizeGradient, useResizeGradient } from './use-resize-gradient.ts';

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
