/*
 * Draws a thin vertical separator that changes a width by dragging or with the arrow keys. Both
 * paths put the new width through the same clamp, report it through onResize and end with
 * onCommit. The width itself belongs to the parent, so the handle moves on only when the parent
 * passes the new value back in.
 */
import { useCallback } from 'react';
import { followDrag } from '../ui/resize/follow-drag.ts';
import { ResizeGlow } from '../ui/resize/resize-glow.tsx';

interface ResizeHandleProps {
  label: string;
  width: number;
  min: number;
  max: number;
  onResize: (width: number) => void;
  /** Called once, when the user lets go. */
  onCommit: (width: number) => void;
}

const STEP = 16;

export function ResizeHandle({ label, width, min, max, onResize, onCommit }: ResizeHandleProps) {
  // Rounds to a whole number and keeps it within min and max.
  const clamp = useCallback((value: number) => Math.round(Math.min(max, Math.max(min, value))), [min, max]);
  const start = (event: React.PointerEvent<HTMLDivElement>) => {
    // A press that is let go without a move commits the width it began with.
    let latest = width;
    const move = (distance: number) => {
      // The width here is the one at the press, so distance counts from there: 240 with 10 gives
      // 250, then with 25 gives 265.
      latest = clamp(width + distance);
      onResize(latest);
    };
    followDrag(event, move, () => onCommit(latest));
  };
  const nudge = (event: React.KeyboardEvent) => {
    // Other keys find no entry and keep their normal effect.
    const steps = { ArrowLeft: -STEP, ArrowRight: STEP }[event.key];
    if (!steps) return;
    event.preventDefault();
    onResize(clamp(width + steps));
    onCommit(clamp(width + steps));
  };
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      className="absolute inset-y-0 right-[-4px] z-20 w-2 cursor-col-resize touch-none outline-none"
      onPointerDown={start}
      onKeyDown={nudge}
    >
      <ResizeGlow />
    </div>
  );
}
