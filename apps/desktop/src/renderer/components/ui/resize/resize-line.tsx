import { cn } from '@velto/ui';
import { GripVertical } from 'lucide-react';
import type { KeyboardEvent, PointerEvent } from 'react';
import { useLatest } from '../../../lib/use-latest.ts';
import { followDrag } from './follow-drag.ts';
import { HorizontalResizeGlow, ResizeGlow } from './resize-glow.tsx';

interface ResizeLineProps {
  /** How the line lies: a horizontal one is dragged up and down. */
  orientation: 'horizontal' | 'vertical';
  label: string;
  /** Pixels since the last call, positive downwards or to the right. Limits are the caller's. */
  onResize: (distance: number) => void;
  onResizeEnd?: () => void;
  /** The share of the first side in percent, for screen readers. */
  share?: number;
  withHandle?: boolean;
  className?: string;
}

const KEY_STEP = 16;

/** A hairline between two regions that glows under the pointer and can be dragged or moved by the arrow keys. */
export function ResizeLine(props: ResizeLineProps) {
  const { orientation, label, share = 50, withHandle, className } = props;
  const latest = useLatest(props);
  const isFlat = orientation === 'horizontal';
  const drag = (press: PointerEvent<HTMLElement>) => {
    let told = 0;
    const move = (x: number, y: number) => {
      const distance = isFlat ? y : x;
      if (distance !== told) latest().onResize(distance - told);
      told = distance;
    };
    followDrag(press, move, () => latest().onResizeEnd?.());
  };
  const nudge = (event: KeyboardEvent) => {
    const index = (isFlat ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']).indexOf(event.key);
    if (index === -1) return;
    event.preventDefault();
    props.onResize(index === 0 ? -KEY_STEP : KEY_STEP);
    props.onResizeEnd?.();
  };
  return (
    <div
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation={orientation}
      aria-valuenow={Math.round(share)}
      data-slot="resizable-handle"
      className={cn(
        'bg-line-strong relative z-10 flex shrink-0 touch-none items-center justify-center outline-none',
        isFlat ? 'h-px w-full cursor-row-resize' : 'w-px cursor-col-resize self-stretch',
        className,
      )}
      onPointerDown={drag}
      onKeyDown={nudge}
    >
      {isFlat ? <HorizontalResizeGlow /> : <ResizeGlow />}
      {withHandle && (
        <GripVertical
          className={cn(
            'bg-popover ring-line-strong text-faint relative h-4 w-3 shrink-0 rounded-xs ring-1',
            isFlat && 'rotate-90',
          )}
        />
      )}
    </div>
  );
}

export const HorizontalResizeHandle = (props: Omit<ResizeLineProps, 'orientation'>) => (
  <ResizeLine orientation="horizontal" {...props} />
);
